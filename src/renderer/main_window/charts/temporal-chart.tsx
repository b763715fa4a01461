import { useMemo } from "react";
import { Bar, BarChart, CartesianGrid, Tooltip, type TooltipContentProps, XAxis, YAxis } from "recharts";
import { formatCount, formatShortCount } from "../formats/numbers.ts";
import { formatDay } from "../formats/times.ts";
import { cx } from "../primitives/cx.ts";
import { chartColor } from "./chart-colors.ts";
import { gatherByTime, type TimedValues, type TimeStep } from "./time-steps.ts";

export interface ChartSeries {
  /** Its key in the points' values. */
  readonly key: string;
  readonly label: string;
  readonly color?: string;
}

interface TemporalChartProps {
  /** What the chart shows: "Texts added per day". */
  readonly label: string;
  /** In any order and at any times: the chart sums them by day, or by a longer time where there are many. */
  readonly points: readonly TimedValues[];
  /** Each takes its part of a bar. */
  readonly series: readonly ChartSeries[];
  /** How exact the times of the points are. */
  readonly finest?: TimeStep;
  /** The chart's height; it fills the width that there is. */
  readonly className?: string;
}

const dayOfYear = new Intl.DateTimeFormat(undefined, { day: "numeric", month: "short" });
const month = new Intl.DateTimeFormat(undefined, { month: "short", year: "numeric" });
const year = new Intl.DateTimeFormat(undefined, { year: "numeric" });

const AXIS_FORMATS: Readonly<Record<TimeStep, Intl.DateTimeFormat>> = {
  day: dayOfYear,
  week: dayOfYear,
  month,
  year,
};
const STEP_NAMES: Readonly<Record<TimeStep, (time: number) => string>> = {
  day: formatDay,
  week: (time) => `Week of ${formatDay(time)}`,
  month: (time) => month.format(time),
  year: (time) => year.format(time),
};

const TICK = { fill: "var(--text-tertiary)", fontSize: 11 };
const MARGIN = { top: 6, right: 4, bottom: 0, left: 0 };

/** Values over time, as bars. Arrow keys walk through them; screen readers also get a table. */
export default function TemporalChart({
  label,
  points,
  series,
  finest,
  className = "h-48",
}: TemporalChartProps) {
  const { step, gathered } = useMemo(() => gatherByTime(points, finest), [points, finest]);
  const colored = series.map((one, index) => ({ ...one, color: one.color ?? chartColor(index) }));
  return (
    <figure aria-label={label} className={cx("flex min-w-0 flex-col gap-2", className)}>
      <BarChart
        responsive
        data={gathered}
        margin={MARGIN}
        barCategoryGap="18%"
        maxBarSize={36}
        title={label}
        className="min-h-0 w-full flex-1 [&_.recharts-surface]:rounded-md"
      >
        <CartesianGrid vertical={false} stroke="var(--border-subtle)" />
        <XAxis
          dataKey="time"
          tickFormatter={(time: number) => AXIS_FORMATS[step].format(time)}
          tick={TICK}
          tickLine={false}
          axisLine={{ stroke: "var(--border-default)" }}
          minTickGap={28}
          interval="equidistantPreserveStart"
          height={22}
        />
        <YAxis
          width="auto"
          allowDecimals={false}
          tickCount={4}
          tickFormatter={formatShortCount}
          tick={TICK}
          tickLine={false}
          axisLine={false}
        />
        <Tooltip
          cursor={{ fill: "var(--surface-2)", stroke: "none" }}
          isAnimationActive={false}
          content={(tooltip) => <Values {...tooltip} step={step} />}
        />
        {colored.map(({ key, label, color }) => (
          <Bar
            key={key}
            dataKey={({ values }: TimedValues) => values[key] ?? 0}
            name={label}
            fill={color}
            stackId="all"
            isAnimationActive={false}
          />
        ))}
      </BarChart>
      {colored.length > 1 && (
        <ul aria-hidden className="flex flex-wrap gap-x-4 gap-y-1 text-xs text-text-secondary">
          {colored.map(({ key, label, color }) => (
            <li key={key} className="flex items-center gap-1.5">
              <Dot color={color} />
              {label}
            </li>
          ))}
        </ul>
      )}
      <ValueTable label={label} series={series} step={step} gathered={gathered} />
    </figure>
  );
}

function Values({ active, payload, label, step }: TooltipContentProps & { step: TimeStep }) {
  if (!active || payload.length === 0) return null;
  return (
    <div className="rounded-md border border-border-default bg-surface-0 px-2.5 py-1.5 text-xs shadow-floating dark:bg-surface-2">
      <p className="mb-1 font-medium">{STEP_NAMES[step](Number(label))}</p>
      {payload.map(({ name, value, color }) => (
        <p key={name} className="flex items-center gap-1.5 text-text-secondary">
          <Dot color={color} />
          <span className="flex-1">{name}</span>
          <span className="pl-3 text-text-primary tabular-nums">{formatCount(Number(value))}</span>
        </p>
      ))}
    </div>
  );
}

const Dot = ({ color }: { color: string | undefined }) => (
  <span className="size-2 shrink-0 rounded-xs" style={{ background: color }} />
);

interface ValueTableProps extends Pick<TemporalChartProps, "label" | "series"> {
  readonly step: TimeStep;
  readonly gathered: readonly TimedValues[];
}

/** What the bars show, for those who can't see them. Times without anything are left out. */
const ValueTable = ({ label, series, step, gathered }: ValueTableProps) => (
  // The table alone would keep its width.
  <div className="sr-only">
    <table>
      <caption>{label}</caption>
      <thead>
        <tr>
          <th scope="col">Time</th>
          {series.map(({ key, label }) => (
            <th key={key} scope="col">
              {label}
            </th>
          ))}
        </tr>
      </thead>
      <tbody>
        {gathered
          .filter(({ values }) => Object.values(values).some((value) => value !== 0))
          .map(({ time, values }) => (
            <tr key={time}>
              <th scope="row">{STEP_NAMES[step](time)}</th>
              {series.map(({ key }) => (
                <td key={key}>{formatCount(values[key] ?? 0)}</td>
              ))}
            </tr>
          ))}
      </tbody>
    </table>
  </div>
);
