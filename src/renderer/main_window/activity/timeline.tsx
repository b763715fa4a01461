/*
 * Draws happenings under day headings while keeping only the rows near the visible part in the
 * document. The virtualizer places rows by estimated and then measured heights. Scrolling stores
 * the offset under the place and notes whether the list is at its top, which decides the end it is
 * anchored to. Rows and their origin links share one roving focus, and an effect asks for more as
 * the last rendered row nears the end.
 */
import { defaultRangeExtractor, useVirtualizer } from "@tanstack/react-virtual";
import type { LucideIcon } from "lucide-react";
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from "react";
import { formatClock } from "../formats/times.ts";
import { cx } from "../primitives/cx.ts";
import { keepOffset, offsetOf } from "../primitives/kept-scroll.ts";
import { Moment } from "../primitives/moment.tsx";
import { scaled } from "../primitives/scaled.ts";
import { Spinner } from "../primitives/spinner.tsx";
import { useRovingFocus } from "../sources/roving-focus.ts";
import { nameDay } from "./name-day.ts";

/** One line of a timeline. */
export interface Happening {
  /**
   * Has to be unique in the list and stay the same between updates, as the virtualizer and the
   * focus both go by it.
   */
  readonly key: string;
  /**
   * In milliseconds since the epoch, as nameDay hands it to Date.
   */
  readonly time: number;
  readonly icon: LucideIcon;
  /** To what it happened. */
  readonly subject: string;
  readonly text: string;
  readonly badge?: ReactNode;
  /** A second line, such as why it failed. */
  readonly note?: string;
  /**
   * Without it the row is drawn as plain text, not as a link.
   */
  readonly href?: string;
  /** A further link, such as to the conversation in which it was asked for. */
  readonly origin?: { readonly label: string; readonly href: string };
}

interface TimelineProps {
  readonly label: string;
  /** Names what is listed: one who comes back to it finds it scrolled as it was. */
  readonly place: string;
  /** The latest first. */
  readonly happenings: readonly Happening[];
  readonly hasMore: boolean;
  /** Asked for when the end comes into sight. */
  readonly onMore: () => void;
}

const ROW_PX = scaled(36);
const DAY_PX = scaled(50);
const ROWS_BEFORE_END = 15;

/** What happened, day by day. What is new appears at the top, and never moves what is being read. */
export function Timeline({ label, place, happenings, hasMore, onMore }: TimelineProps) {
  const scroller = useRef<HTMLDivElement>(null);
  // Read from the kept offset, since no scroll event has come at the first render. At the top the
  // list is anchored to its start, so new rows come into sight; further down it is anchored to its
  // end, so rows added above do not shift the view.
  const [isAtTop, setIsAtTop] = useState(offsetOf(place) === 0);
  // Set on focus and cleared on blur. The range extractor adds this index to the rendered rows, as
  // removing the focused element would lose the focus. It also drops an index that lies beyond a
  // list that has become shorter.
  const [focusedIndex, setFocusedIndex] = useState<number>();
  // Compares a row's day with that of the row before; the first row has none before it and so gets
  // a heading. In an unsorted list the same day would be headed more than once.
  const beginsDay = (index: number) =>
    nameDay(happenings[index]!.time) !== (index > 0 ? nameDay(happenings[index - 1]!.time) : undefined);
  const virtualizer = useVirtualizer({
    count: happenings.length,
    getScrollElement: () => scroller.current,
    getItemKey: (index) => happenings[index]!.key,
    // Leaving scaling aside, 36 for a plain row and 86 for one with a heading. This is only a
    // first guess, which measureElement replaces with the real height.
    estimateSize: (index) => ROW_PX + (beginsDay(index) ? DAY_PX : 0),
    initialOffset: () => offsetOf(place),
    anchorTo: isAtTop ? "start" : "end",
    overscan: 12,
    // The row that has the focus stays, however far away one scrolls.
    rangeExtractor: (range) =>
      [...new Set([...defaultRangeExtractor(range), focusedIndex ?? range.startIndex])]
        .filter((index) => index < range.count)
        .sort((one, other) => one - other),
  });
  const rows = virtualizer.getVirtualItems();
  // Each rendered row lends two keys, its own and that of its origin link, in the order in which
  // they appear.
  const { itemProps, onKeyDown } = useRovingFocus(rows.flatMap(({ key }) => [String(key), originOf(key)]));
  // With 100 happenings this holds once row 85 is rendered. Rendered rows include the overscan of
  // 12, so loading starts well before the end is seen. A list of up to 15 is near its end at once.
  const isNearEnd = (rows.at(-1)?.index ?? 0) >= happenings.length - ROWS_BEFORE_END;
  // Calls the latest onMore without making it a dependency. Callers may pass a new function on
  // each render, which would otherwise run the effect every time.
  const fetchMore = useEffectEvent(onMore);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a page may be too short to bring the end out of sight
  useEffect(() => {
    if (hasMore && isNearEnd) fetchMore();
  }, [hasMore, isNearEnd, happenings.length]);

  const rememberOffset = () => {
    const { scrollTop } = scroller.current!;
    keepOffset(place, scrollTop);
    // Less than one row's height from the top still counts as being there.
    setIsAtTop(scrollTop < ROW_PX);
  };
  // The rows are positioned absolutely and give the list no height, so it is set to the
  // virtualizer's total. While more may follow, aria-setsize is -1, which means an unknown total
  // in ARIA.
  return (
    <div
      ref={scroller}
      data-scrolls
      tabIndex={-1}
      onScroll={rememberOffset}
      className="@container h-full overflow-y-auto px-5 pb-8 outline-none"
    >
      <ol
        aria-label={label}
        onKeyDown={onKeyDown}
        className="relative -mx-2 max-w-4xl"
        style={{ height: virtualizer.getTotalSize() }}
      >
        {rows.map(({ key, index, start }) => (
          <li
            key={key}
            ref={virtualizer.measureElement}
            data-index={index}
            aria-setsize={hasMore ? -1 : happenings.length}
            aria-posinset={index + 1}
            onFocus={() => setFocusedIndex(index)}
            onBlur={() => setFocusedIndex(undefined)}
            className="absolute inset-x-0 top-0"
            style={{ transform: `translateY(${start}px)` }}
          >
            {beginsDay(index) && (
              <h2 className="px-2 pt-6 pb-1.5 font-semibold">{nameDay(happenings[index]!.time)}</h2>
            )}
            <Row happening={happenings[index]!} focus={itemProps(String(key))} />
            {happenings[index]!.origin && (
              <Origin of={happenings[index]!.origin} focus={itemProps(originOf(key))} />
            )}
          </li>
        ))}
      </ol>
      {hasMore && <Spinner className="mx-auto mt-4 text-text-tertiary" />}
    </div>
  );
}

/**
 * Keeps the link's focus key apart from its row's: "a1" becomes "origin of a1".
 */
const originOf = (key: React.Key): string => `origin of ${key}`;

const Origin = ({ of: { label, href }, focus }: { of: NonNullable<Happening["origin"]>; focus: object }) => (
  <a
    {...focus}
    href={href}
    className="-mt-1.5 mb-1.5 ml-9 block w-fit max-w-full truncate rounded-md text-text-link hover:underline tight:ml-2"
  >
    {label}
  </a>
);

function Row({ happening, focus }: { happening: Happening; focus: object }) {
  const { icon: Icon, subject, text, badge, note, time, href } = happening;
  // Both elements receive the focus props, so a row without a link can be reached by keyboard as
  // well.
  const Element = href ? "a" : "div";
  return (
    <Element
      {...focus}
      href={href}
      className={cx(
        "flex min-h-9 gap-3 rounded-md px-2 py-2 tight:flex-wrap tight:gap-y-0 -outline-offset-2!",
        href && "transition-colors hover:bg-surface-2",
      )}
    >
      <Icon aria-hidden className="mt-0.5 size-4 shrink-0 text-text-tertiary tight:hidden" />
      <div className="min-w-0 flex-1 tight:basis-full">
        <div className="flex min-w-0 items-center gap-x-2.5 @max-md:flex-wrap">
          <span className="max-w-1/2 truncate font-medium @max-md:w-full @max-md:max-w-full">{subject}</span>
          <span className="min-w-0 truncate text-text-secondary @max-md:whitespace-normal">{text}</span>
          {badge}
        </div>
        {note && <p className="mt-0.5 whitespace-pre-line text-text-secondary">{note}</p>}
      </div>
      <Moment at={time} className="shrink-0 text-text-tertiary tabular-nums">
        {formatClock(time)}
      </Moment>
    </Element>
  );
}
