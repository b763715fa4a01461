/*
 * Draws a bar for each span of time, as high as its share of the fullest one, and groups the bars
 * by year. The counts come in order from the oldest to the latest, and the grouping and the
 * positions of the years rely on that. The measured width only decides which years are named; the
 * bars themselves are laid out by flex. Each bar links to the entries of its span, and the
 * keyboard moves between bars through the roving focus.
 */
import { countOf } from "../formats/numbers.ts";
import { toDayText } from "../formats/times.ts";
import { cx } from "../primitives/cx.ts";
import { scaled } from "../primitives/scaled.ts";
import { Skeleton } from "../primitives/skeleton.tsx";
import { Tooltip } from "../primitives/tooltip.tsx";
import { hrefTo } from "../routing/route.ts";
import { useRovingFocus } from "../sources/roving-focus.ts";
import { type EntryCount, useEntryCounts } from "./entry-queries.ts";
import { pickNamedYears } from "./named-years.ts";
import { Tile, TileNote } from "./tile.tsx";
import { useEntryName } from "./use-entry-name.ts";
import { useSize } from "./use-size.ts";

/** With the gap behind it. */
const YEAR_NAME_PX = scaled(38);

/**
 * An undefined locale stands for the default one of the system.
 */
const months = new Intl.DateTimeFormat(undefined, { month: "short", year: "numeric" });

/** When the vault's entries were written. Each time leads to what is from then. */
export function OverTimeTile() {
  const query = useEntryCounts();
  const { data: counts } = query;
  // Bars are known by their start in milliseconds. itemProps below has to get the same numbers as
  // this list.
  const { itemProps, onKeyDown } = useRovingFocus(
    (counts ?? []).map(({ start }) => start.getTime()),
    counts?.at(-1)?.start.getTime(),
  );
  // At least 1, so that a vault whose counts are all 0 doesn't divide by zero, and an empty list
  // doesn't give -Infinity. Counts of 5, 20 and 10 become shares of 0.25, 1 and 0.5.
  const most = Math.max(1, ...(counts ?? []).map(({ count }) => count));
  const [bars, { width }] = useSize<HTMLOListElement>();
  // Falls back to 1 while there are no counts, against a division by zero. With 600 pixels and 24
  // spans each has 25.
  const barWidth = width / (counts?.length || 1);
  // groupBy keeps the order of the counts, so a year's first span is its oldest. If that is the
  // 13th of all, at 25 pixels each, the year starts at 12 × 25 = 300.
  const years = [...Map.groupBy(counts ?? [], ({ start }) => start.getFullYear())].map(([name, spans]) => ({
    name,
    spans,
    start: barWidth * counts!.indexOf(spans[0]!),
  }));
  // Holds the same objects as `years`, which is why named.has(year) works below. Names without
  // room stay in the layout but invisible, so that all bars end at the same height; one that would
  // run over the right edge is aligned to the end of its year.
  const named = pickNamedYears(years, width, YEAR_NAME_PX);
  return (
    <Tile title="Over time" query={query}>
      {!counts && <Skeleton className="mx-2 mb-2 flex-1" />}
      {counts?.length === 0 && <TileNote>Nothing here tells when it was written.</TileNote>}
      <ol ref={bars} onKeyDown={onKeyDown} className="flex min-h-0 flex-1 gap-1 px-2 pb-1 empty:hidden">
        {years.map((year) => (
          <li
            key={year.name}
            style={{ flexGrow: year.spans.length }}
            className="flex min-w-0 basis-0 flex-col gap-1"
          >
            <ol className="flex min-h-0 flex-1 gap-1">
              {year.spans.map((span) => (
                <Bar
                  key={span.start.getTime()}
                  of={span}
                  share={span.count / most}
                  focus={itemProps(span.start.getTime())}
                />
              ))}
            </ol>
            <span
              aria-hidden
              className={cx(
                "text-xs whitespace-nowrap text-text-tertiary tabular-nums",
                !named.has(year) && "invisible",
                year.start + YEAR_NAME_PX > width && "self-end",
              )}
            >
              {year.name}
            </span>
          </li>
        ))}
      </ol>
    </Tile>
  );
}

function Bar({ of: { start, end, count }, share, focus }: { of: EntryCount; share: number; focus: object }) {
  // Day 0 is the last day of the month before: an end of 1 April gives 31 March. The end of a span
  // is exclusive, while the label and the link need the last day that belongs to it.
  const lastDay = new Date(end.getFullYear(), end.getMonth(), 0);
  const [one, many] = useEntryName();
  // Within a single month, formatRange names that month once rather than as a range.
  const label = `${months.formatRange(start, lastDay)}: ${countOf(count, one, many)}`;
  return (
    <li className="min-w-0 flex-1">
      <Tooltip text={label} side="top">
        <a
          {...focus}
          href={hrefTo("/browse", { from: toDayText(start), to: toDayText(lastDay) })}
          aria-label={label}
          className="group flex h-full items-end rounded-sm"
        >
          <span
            className="min-h-0.5 w-full rounded-xs bg-chart-primary opacity-60 transition-opacity group-hover:opacity-100"
            style={{ height: `${share * 100}%`, background: count === 0 ? "var(--surface-3)" : undefined }}
          />
        </a>
      </Tooltip>
    </li>
  );
}
