/*
 * Shows a chart of the entries added, changed and removed per day, and the selector for its
 * period. Both components read the same remembered store, so a choice in GrowthPeriod reaches
 * Growth without props and sets the number of days asked for. Growth shows a loading error first,
 * then a message if nothing happened, and otherwise the chart, with a placeholder until data and
 * chart are there.
 */
import { ChartColumn } from "lucide-react";
import { Suspense, useMemo } from "react";
import { remembered } from "../bridge/remembered.ts";
import { useStore } from "../bridge/store.ts";
import { formatCount } from "../formats/numbers.ts";
import { formatDay } from "../formats/times.ts";
import { EmptyState } from "../primitives/empty-state.tsx";
import { lazySoon } from "../primitives/lazy-part.ts";
import { Select } from "../primitives/select.tsx";
import { Skeleton } from "../primitives/skeleton.tsx";
import { Problem } from "../problems/problem.tsx";
import { useTrend } from "./use-trend.ts";

/**
 * The chart comes by a dynamic import, which is why Growth renders it inside Suspense.
 */
const TemporalChart = lazySoon(() => import("../charts/temporal-chart.tsx"));

const PERIODS = [
  { value: "7", label: "7 days" },
  { value: "30", label: "30 days" },
  { value: "90", label: "3 months" },
  { value: "365", label: "12 months" },
] as const;

/**
 * The keys must match those of `values` in the points that Growth builds.
 */
const SERIES = [
  { key: "added", label: "Added" },
  { key: "changed", label: "Changed" },
  { key: "removed", label: "Removed" },
];

/**
 * Holds the number of days as text, like the values of PERIODS; Growth turns it into a number for
 * the query.
 */
const trendDays = remembered<string>("home-trend-days", "30");

/**
 * A value that is not among the periods still gets a label: “14” becomes “14 days”.
 */
const nameOf = (days: string): string => PERIODS.find(({ value }) => value === days)?.label ?? `${days} days`;

export const GrowthPeriod = () => (
  <Select label="Period" value={useStore(trendDays)} options={PERIODS} onChange={trendDays.set} />
);

/** How many entries came, changed and went, day by day. */
export function Growth() {
  const days = useStore(trendDays);
  const { data: trend, isLoadingError, error, refetch } = useTrend(Number(days));
  // Stays undefined until the trend has come, which tells loading apart from a period without
  // changes.
  const points = useMemo(
    () =>
      trend?.items.map(({ timestamp, entries: { added, changed, removed } }) => ({
        time: timestamp,
        values: { added, changed, removed },
      })),
    [trend],
  );
  if (isLoadingError) {
    return (
      <div className="max-w-2xl px-5 py-6">
        <Problem what="The vault’s growth could not be read." error={error} onRetry={() => void refetch()} />
      </div>
    );
  }
  const countedSince = trend?.entriesCountedSince;
  const since = countedSince && `Counted since ${formatDay(countedSince)}`;
  // An empty list counts as quiet too, since `every` is true for it. Undefined points pass on to
  // the placeholder below.
  if (points?.every(({ values }) => values.added + values.changed + values.removed === 0)) {
    return (
      <EmptyState icon={ChartColumn} title="A quiet time">
        {since
          ? `${since}. Nothing came or changed after that.`
          : `Nothing came or changed in the last ${nameOf(days)}.`}
      </EmptyState>
    );
  }
  // Serves only the chart's label, which tells the total of all days shown.
  const added = points?.reduce((sum, { values }) => sum + values.added, 0) ?? 0;
  return (
    <div className="flex h-full max-h-120 max-w-6xl flex-col gap-3 px-5 py-6 tight:px-3">
      {since && <p className="text-text-tertiary">{since}</p>}
      <Suspense fallback={<Skeleton className="min-h-0 flex-1" />}>
        {points ? (
          <TemporalChart
            label={`Growth over the last ${nameOf(days)}: ${formatCount(added)} added`}
            points={points}
            series={SERIES}
            className="min-h-0 flex-1"
          />
        ) : (
          <Skeleton className="min-h-0 flex-1" />
        )}
      </Suspense>
    </div>
  );
}
