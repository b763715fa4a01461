/*
 * Draws one row of the result list: either a find or the line that offers more finds of the same
 * document. The list decides which row is chosen, selected or previewed, and this code only turns
 * that into styles and ARIA attributes. The first find of a document is shown in full with its
 * title. Those below it show the text, with the title kept for screen readers.
 */
import { memo } from "react";
import { formatCount } from "../formats/numbers.ts";
import { cx } from "../primitives/cx.ts";
import { RowMenuButton } from "../primitives/row-menu-button.tsx";
import { HitLines } from "./hit-lines.tsx";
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
  /** With others. Unknown as long as none is. */
  readonly isSelected: boolean | undefined;
  /** Its document is open beside the list, where there is room for it. */
  readonly isPreviewed: boolean;
}

export const ResultLine = memo(function ResultLine(props: ResultLineProps) {
  // `isSelected` has three states. Undefined means that nothing is selected, and the chosen row is
  // then announced as the selected one. Once something is selected, `aria-selected` follows the
  // selection, and the chosen row gets an outline to tell it apart.
  const { row, position, count, isChosen, isSelected, isPreviewed } = props;
  return (
    <div
      id={row.id}
      role="option"
      tabIndex={-1}
      aria-selected={isSelected ?? isChosen}
      aria-posinset={position}
      aria-setsize={count}
      className={cx(
        "group/row relative rounded-md px-2 py-1.5",
        isSelected && "bg-sidebar-accent!",
        isChosen && isSelected !== undefined && "outline-2 -outline-offset-2 outline-focus",
        isChosen ? "bg-surface-2 dark:bg-surface-3" : "hover:bg-surface-1 dark:hover:bg-surface-2",
        isPreviewed && !isChosen && "@3xl:bg-surface-1 dark:@3xl:bg-surface-2",
      )}
    >
      {row.kind === "hit" ? (
        <>
          <Find hit={row.hit} isFirst={row.isFirst} />
          <RowMenuButton />
        </>
      ) : (
        <span className="pl-6.5 text-text-link">Show {formatCount(row.count)} more</span>
      )}
    </div>
  );
});

/**
 * Properties that read the same are listed once: `from_name` and `from.email`, both with the value
 * "Ann", would each give "From: Ann". That line also serves as the React key, so it has to be
 * unique within a find.
 */
function Find({ hit, isFirst }: { hit: Hit; isFirst: boolean }) {
  return (
    <>
      {isFirst ? (
        <HitLines hit={hit} isPassage />
      ) : (
        <>
          <span className="sr-only">{textOf(hit.document.title)}</span>
          <p className="line-clamp-3 pl-6.5 break-words text-text-secondary">
            {hit.speaker && (
              <span className="text-text-tertiary">
                <bdi>{hit.speaker}</bdi>:{" "}
              </span>
            )}
            <MarkedText pieces={hit.excerpt} />
          </p>
        </>
      )}
      {hit.isClose && <p className="mt-0.5 pl-6.5 text-xs text-text-tertiary">Close in meaning</p>}
      {listProperties(hit).map(([line, { key, value }]) => (
        <p key={line} className="mt-0.5 truncate pl-6.5 text-xs text-text-tertiary">
          {nameOf(key)}:{" "}
          <bdi>
            <MarkedText pieces={value} />
          </bdi>
        </p>
      ))}
    </>
  );
}

/** Somebody's name and address are often the same. */
const listProperties = ({ properties }: Hit) => [
  ...new Map(properties.map((each) => [`${nameOf(each.key)}: ${textOf(each.value)}`, each])),
];

/** "file_name" → "File name", "attendees.email" → "Attendees", "from_name" → "From", "to_names" → "To". */
function nameOf(key: string): string {
  // The pattern is tried before lowercasing and takes off one ending at most. `_name` goes only
  // where the whole rest is one of the listed words, so "file_name" keeps it.
  const name = key
    .replace(/(?:\.(?:name|email|number)|(?<=^(?:from|sender|organizer|to|cc|bcc))_names?)$/, "")
    .replace(/[_.-]+/g, " ")
    .toLowerCase();
  return name.charAt(0).toUpperCase() + name.slice(1);
}
