import { readArchiveTime } from "./archive-time.ts";

interface Moment {
  readonly time: number;
  readonly id: string;
}

/** What the archive doesn't date stands before all else. */
export const readMoment = (time: string | null | undefined, id: string | null | undefined): Moment => ({
  time: readArchiveTime(time)?.getTime() ?? 0,
  id: id ?? "",
});

/**
 * The number of each in the order of time, from 1. Archives list posts in no order and messages from the newest on. Of one
 * second, the greater id is the later.
 */
export function numberByTime(moments: readonly Moment[]): ArrayLike<number> {
  const numbers = new Uint32Array(moments.length);
  const indexes = Array.from(moments.keys()).sort((one, other) => compare(moments[one]!, moments[other]!));
  for (const [place, index] of indexes.entries()) numbers[index] = place + 1;
  return numbers;
}

function compare(one: Moment, other: Moment): number {
  return (
    one.time - other.time ||
    one.id.length - other.id.length ||
    Number(one.id > other.id) - Number(one.id < other.id)
  );
}
