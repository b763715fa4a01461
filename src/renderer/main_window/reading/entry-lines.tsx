import type { ReactNode } from "react";
import { formatDay, formatMoment } from "../formats/times.ts";
import { cx } from "../primitives/cx.ts";

interface EntryLinesProps {
  /** Of its source, where there are several. */
  readonly icon?: ReactNode;
  readonly title: ReactNode;
  /** The whole title, where it may be cut. */
  readonly fullTitle?: string;
  /** Who it is from, or who says the text. */
  readonly from?: string | undefined;
  /** What was found in it, or else how it begins. Missing until it has come, and then nothing moves. */
  readonly text: ReactNode;
  /** Left out where all entries are from the same one. */
  readonly source?: string | undefined;
  /** Milliseconds since the epoch; 0 where nothing tells it. */
  readonly time: number | undefined;
  readonly formatTime?: (time: number) => string;
  /** A found passage is read in full. */
  readonly isPassage?: boolean;
}

/** How an entry looks in every list: its title, who it is from, what it says, its source and its date. */
export function EntryLines({ title, from, text, source, time, ...props }: EntryLinesProps) {
  const { icon, fullTitle, isPassage, formatTime = formatDay } = props;
  const hasSecond = Boolean(from) || text !== "";
  const lines = (
    <span className="grid min-w-0 flex-1 grid-cols-[minmax(0,1fr)_fit-content(45%)] gap-x-2.5 text-left">
      <span title={fullTitle} className="truncate font-medium">
        {title}
      </span>
      {/* Who listens hears who it is from before the date. */}
      {hasSecond && (
        <span
          className={cx(
            "col-span-2 row-start-2 min-h-5 text-text-secondary",
            isPassage ? "line-clamp-3 break-words" : "truncate",
          )}
        >
          {from && (
            <span className="text-text-tertiary">
              <bdi>{from}</bdi>
              {text ? ": " : ""}
            </span>
          )}
          {text}
        </span>
      )}
      <span className="col-start-2 row-start-1 flex min-w-0 justify-end text-xs leading-5 text-text-tertiary">
        {source && <span className="truncate">{source}</span>}
        {source && time ? <span className="shrink-0 whitespace-pre"> · </span> : null}
        {time ? (
          <time title={formatMoment(time)} className="shrink-0 tabular-nums">
            {formatTime(time)}
          </time>
        ) : null}
      </span>
    </span>
  );
  return (
    <span className="flex min-w-0 flex-1 gap-2.5">
      {icon && <span className="flex h-5 shrink-0 items-center text-text-tertiary">{icon}</span>}
      {lines}
    </span>
  );
}
