/** How much time one bar of a chart stands for. */
export type TimeStep = "day" | "week" | "month" | "year";

export interface TimedValues {
  readonly time: number;
  /** By the key of their series. */
  readonly values: Readonly<Record<string, number>>;
}

const DAY_MS = 86_400_000;
/** So many bars can still be told apart. */
const MOST_STEPS = 62;
const STEP_DAYS: readonly (readonly [TimeStep, number])[] = [
  ["day", 1],
  ["week", 7],
  ["month", 30.4],
  ["year", 365],
];

/**
 * Sums the values by day, week, month or year, whichever is the finest that a chart can show, from the first point
 * to the last. Times in which nothing happened are there with nothing. What is known by month only is not finer.
 */
export function gatherByTime(
  points: readonly TimedValues[],
  finest: TimeStep = "day",
): { step: TimeStep; gathered: TimedValues[] } {
  const times = points.map(({ time }) => time).sort((one, other) => one - other);
  const first = times[0];
  const last = times.at(-1);
  if (first === undefined || last === undefined) return { step: finest, gathered: [] };
  const days = (last - first) / DAY_MS + 1;
  const steps = STEP_DAYS.slice(STEP_DAYS.findIndex(([name]) => name === finest));
  const step = steps.find(([, length]) => days / length <= MOST_STEPS)?.[0] ?? "year";
  const sums = new Map<number, Record<string, number>>();
  for (let start = startOf(first, step); start <= last; start = startOf(start, step, 1)) sums.set(start, {});
  for (const { time, values } of points) {
    const sum = sums.get(startOf(time, step));
    if (sum) for (const [key, value] of Object.entries(values)) sum[key] = (sum[key] ?? 0) + value;
  }
  return { step, gathered: [...sums].map(([time, values]) => ({ time, values })) };
}

/** The beginning of the step around a time, or of one after it, by the clock on the wall. */
function startOf(time: number, step: TimeStep, later = 0): number {
  const date = new Date(time);
  const year = date.getFullYear();
  const month = date.getMonth();
  const day = date.getDate();
  switch (step) {
    case "day":
      return new Date(year, month, day + later).getTime();
    case "week":
      return new Date(year, month, day - ((date.getDay() + 6) % 7) + 7 * later).getTime();
    case "month":
      return new Date(year, month + later).getTime();
    case "year":
      return new Date(year + later, 0).getTime();
  }
}
