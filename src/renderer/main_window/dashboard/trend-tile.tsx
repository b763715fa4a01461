/*
 * Charts what was added, changed and deleted over a chosen period, or says in a sentence that
 * nothing was. The period lives in a remembered store: the select writes it, the query reads it as
 * a number, and the tile draws again with the result. A skeleton fills the place of the chart both
 * while its data and while its code is loading.
 */
import { Suspense, useMemo } from "react";
import { remembered } from "../bridge/remembered.ts";
import { useStore } from "../bridge/store.ts";
import { formatCount } from "../formats/numbers.ts";
import { lazySoon } from "../primitives/lazy-part.ts";
import { Select } from "../primitives/select.tsx";
import { Skeleton } from "../primitives/skeleton.tsx";
import { useTrend } from "./dashboard-queries.ts";
import { Tile, TileNote } from "./tile.tsx";

/**
 * The chart is a module of its own that is imported dynamically, so it has to be drawn inside
 * `Suspense`.
 */
const TemporalChart = lazySoon(() => import("../charts/temporal-chart.tsx"));

/**
 * The values are strings, as the select and the store hold them, and each must read as a number of
 * days.
 */
const PERIODS = [
  { value: "7", label: "7 days" },
  { value: "30", label: "30 days" },
  { value: "90", label: "3 months" },
  { value: "365", label: "12 months" },
] as const;

/**
 * Each key has to match a name in the `values` of the points below. Being outside the component,
 * the array stays the same one between renders.
 */
const SERIES = [
  { key: "added", label: "Added" },
  { key: "updated", label: "Changed" },
  { key: "deleted", label: "Deleted" },
];

const trendDays = remembered<string>("home-trend-days", "30");

/** How much came, changed and went, day by day. */
export function TrendTile() {
  const days = useStore(trendDays);
  const query = useTrend(Number(days));
  const { data: trend } = query;
  // Keeps the same array until the trend changes, so that other renders don't hand the chart new
  // points. It is undefined without data, which brings up the skeleton.
  const points = useMemo(
    () =>
      trend?.items.map(({ timestamp, added, updated, deleted }) => ({
        time: timestamp,
        values: { added, updated, deleted },
      })),
    [trend],
  );
  // Undefined while there is no data, so that loading isn't taken for a quiet period.
  const isQuiet = trend && trend.totalAdded + trend.totalUpdated + trend.totalDeleted === 0;
  // A remembered value that isn't among the periods still gets a name: "14" reads as "14 days".
  const period = PERIODS.find(({ value }) => value === days)?.label ?? `${days} days`;
  return (
    <Tile
      title="Growth"
      query={query}
      aside={
        <Select
          label="Period"
          value={days}
          options={PERIODS}
          onChange={trendDays.set}
          className="h-7! border-transparent! bg-transparent! text-text-secondary hover:bg-surface-2!"
        />
      }
    >
      {isQuiet && <TileNote>Nothing came or changed in the last {period}.</TileNote>}
      {!isQuiet && (
        <Suspense fallback={<Skeleton className="mx-2 flex-1" />}>
          {points ? (
            <TemporalChart
              label={`Texts over the last ${period}: ${formatCount(trend!.totalAdded)} added`}
              points={points}
              series={SERIES}
              className="min-h-0 flex-1 px-2"
            />
          ) : (
            <Skeleton className="mx-2 flex-1" />
          )}
        </Suspense>
      )}
    </Tile>
  );
}
