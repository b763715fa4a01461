import { isRecord } from "../../../../../../shared/values.ts";

/** How often each text was met. */
export type Tally = Record<string, number>;

/** A text of the source may also be the name of something that every object has. */
export function countUp(tally: Tally, key: string | null | undefined, times = 1): void {
  if (key) tally[key] = (Object.hasOwn(tally, key) ? tally[key]! : 0) + times;
}

/** Adds up all numbers of two records, however deep they lie. What only one of them has stays. */
export function addCounts<Counts extends object>(left: Counts, right: Counts): Counts {
  const sums = Object.entries(right).map(([key, added]) => {
    const known: unknown = Object.hasOwn(left, key) ? left[key as keyof Counts] : undefined;
    if (typeof known === "number") return [key, known + added];
    return [key, isRecord(known) ? addCounts<object>(known, added) : added];
  });
  return { ...left, ...Object.fromEntries(sums) };
}
