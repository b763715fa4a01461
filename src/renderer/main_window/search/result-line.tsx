import { memo } from "react";
import { countOf } from "../formats/numbers.ts";
import { formatDay } from "../formats/times.ts";
import { cx } from "../primitives/cx.ts";
import { DatastoreIcon } from "../sources/datastore-icon.tsx";
import { type Hit, textOf } from "./hits.ts";
import { MarkedText } from "./marked-text.tsx";
import type { ResultRow } from "./result-rows.ts";

interface ResultLineProps {
  readonly row: ResultRow;
  /** From 1. */
  readonly position: number;
  /** -1 while nobody knows. */
  readonly count: number;
  readonly isChosen: boolean;
  /** Its document is open beside the list, where there is room for it. */
  readonly isPreviewed: boolean;
}

export const ResultLine = memo(function ResultLine(props: ResultLineProps) {
  const { row, position, count, isChosen, isPreviewed } = props;
  return (
    <div
      id={row.id}
      role="option"
      tabIndex={-1}
      aria-selected={isChosen}
      aria-posinset={position}
      aria-setsize={count}
      className={cx(
        "rounded-md px-2 py-1.5",
        isChosen ? "bg-surface-2 dark:bg-surface-3" : "hover:bg-surface-1 dark:hover:bg-surface-2",
        isPreviewed && !isChosen && "@3xl:bg-surface-1 dark:@3xl:bg-surface-2",
      )}
    >
      {row.kind === "hit" ? (
        <Find hit={row.hit} isFirst={row.isFirst} />
      ) : (
        <span className="pl-6.5 text-text-link">Show {countOf(row.count, "more match", "more matches")}</span>
      )}
    </div>
  );
});

function Find({ hit, isFirst }: { hit: Hit; isFirst: boolean }) {
  const { document, sourceName, datasourceName, time } = hit;
  return (
    <>
      {isFirst ? (
        <div className="flex items-center gap-2.5">
          <DatastoreIcon datastore={{ datasourceName, metadata: null }} className="text-text-tertiary" />
          <span className="min-w-0 flex-1 truncate font-medium">
            <MarkedText pieces={document.title} />
          </span>
          <span className="max-w-2/5 shrink-0 truncate text-xs text-text-tertiary">
            {sourceName}
            {time !== undefined && ` · ${formatDay(time)}`}
          </span>
        </div>
      ) : (
        <span className="sr-only">{textOf(document.title)}</span>
      )}
      {!hit.isTitle && (
        <p className="mt-0.5 line-clamp-3 pl-6.5 break-words text-text-secondary">
          {hit.speaker && (
            <span className="font-medium text-text-tertiary">
              <bdi>{hit.speaker}</bdi>:{" "}
            </span>
          )}
          <MarkedText pieces={hit.excerpt} />
        </p>
      )}
      {hit.isClose && <p className="mt-0.5 pl-6.5 text-xs text-text-tertiary">Close in meaning</p>}
      {hit.properties.map(({ key, value }) => (
        <p key={key} className="mt-0.5 truncate pl-6.5 text-xs text-text-tertiary">
          Found in {nameOf(key)}:{" "}
          <bdi>
            <MarkedText pieces={value} />
          </bdi>
        </p>
      ))}
    </>
  );
}

/** "sender_name" → "sender name". */
const nameOf = (key: string): string => key.replace(/[_.-]+/g, " ").toLowerCase();
