import { ChartColumn } from "lucide-react";
import { Suspense, useMemo } from "react";
import { remembered } from "../bridge/remembered.ts";
import { useStore } from "../bridge/store.ts";
import { formatCount } from "../formats/numbers.ts";
import { EmptyState } from "../primitives/empty-state.tsx";
import { lazySoon } from "../primitives/lazy-part.ts";
import { Select } from "../primitives/select.tsx";
import { Skeleton } from "../primitives/skeleton.tsx";
import { Problem } from "../problems/problem.tsx";
import { useTrend } from "./use-trend.ts";

const TemporalChart = lazySoon(() => import("../charts/temporal-chart.tsx"));

const PERIODS = [
  { value: "7", label: "7 days" },
  { value: "30", label: "30 days" },
  { value: "90", label: "3 months" },
  { value: "365", label: "12 months" },
] as const;

const SERIES = [
  { key: "added", label: "Added" },
  { key: "updated", label: "Changed" },
  { key: "deleted", label: "Deleted" },
];

const trendDays = remembered<string>("home-trend-days", "30");

const nameOf = (days: string): string => PERIODS.find(({ value }) => value === days)?.label ?? `${days} days`;

export const GrowthPeriod = () => (
  <Select label="Period" value={useStore(trendDays)} options={PERIODS} onChange={trendDays.set} />
);

/** How much came, changed and went, day by day. */
export function Growth() {
  const days = useStore(trendDays);
  const { data: trend, isLoadingError, error, refetch } = useTrend(Number(days));
  const points = useMemo(
    () =>
      trend?.items.map(({ timestamp, added, updated, deleted }) => ({
        time: timestamp,
        values: { added, updated, deleted },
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
  if (trend && trend.totalAdded + trend.totalUpdated + trend.totalDeleted === 0) {
    return (
      <EmptyState icon={ChartColumn} title="A quiet time">
        Nothing came or changed in the last {nameOf(days)}.
      </EmptyState>
    );
  }
  return (
    <div className="h-full max-h-120 max-w-6xl px-5 py-6 tight:px-3">
      <Suspense fallback={<Skeleton className="h-full" />}>
        {points ? (
          <TemporalChart
            label={`Growth over the last ${nameOf(days)}: ${formatCount(trend!.totalAdded)} added`}
            points={points}
            series={SERIES}
            className="h-full"
          />
        ) : (
          <Skeleton className="h-full" />
        )}
      </Suspense>
    </div>
  );
}
