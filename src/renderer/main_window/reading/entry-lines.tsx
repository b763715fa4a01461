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
  // In narrow lists, the title needs the room.
  const isSourceBelow = source !== undefined && !isPassage;
  return (
    <span className="@container flex min-w-0 flex-1 gap-2.5 text-left">
      {icon && <span className="flex h-5 shrink-0 items-center text-text-tertiary">{icon}</span>}
      <span className="grid min-w-0 flex-1 grid-cols-[minmax(0,1fr)_fit-content(35%)_auto] gap-x-2.5">
        <span
          title={fullTitle}
          className={cx(
            "col-start-1 row-start-1 truncate font-medium",
            source === undefined ? "col-end-3" : isSourceBelow && "@max-md:col-end-3",
          )}
        >
          {title}
        </span>
        {/* Who listens hears who it is from before the date. */}
        {(from || text !== "") && (
          <span
            className={cx(
              "col-start-1 col-end-4 row-start-2 min-h-5 text-text-secondary",
              isPassage ? "line-clamp-3 break-words" : "truncate",
              isSourceBelow && "@max-md:col-end-2",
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
        {source && (
          <span
            className={cx(
              "col-start-2 row-start-1 truncate text-right text-xs leading-5 text-text-tertiary",
              !time && "col-end-4",
              isSourceBelow &&
                "@max-md:col-end-4 @max-md:row-start-2 @max-md:max-w-28 @max-md:justify-self-end",
            )}
          >
            {source}
          </span>
        )}
        {time ? (
          <time
            title={formatMoment(time)}
            className="col-start-3 row-start-1 text-right text-xs leading-5 text-text-tertiary tabular-nums"
          >
            {formatTime(time)}
          </time>
        ) : null}
      </span>
    </span>
  );
}
