import type Database from "better-sqlite3";

/** A question to the clock takes longer than a look at a row. */
const ROWS_BETWEEN_LOOKS = 1024;

interface Clock {
  endsAtMs: number;
}

const clocks = new WeakMap<Database.Database, Clock>();

export class OutOfTimeError extends Error {}

/** Ends the statements of the work that hold `isInTime`, and whatever asks `checkTime`, once the time is up. */
export function limitTime(database: Database.Database, limitMs: number): { checkTime(): void } {
  const clock = clocks.get(database) ?? addClock(database);
  clock.endsAtMs = performance.now() + limitMs;
  return { checkTime: () => checkClock(clock) };
}

/** A condition that always holds, for statements that may look at very many rows of the table. */
export const isInTime = (table: string): string => `(${table}.rowid % ${ROWS_BETWEEN_LOOKS} OR is_in_time())`;

function addClock(database: Database.Database): Clock {
  const clock = { endsAtMs: 0 };
  clocks.set(database, clock);
  database.function("is_in_time", { deterministic: false }, () => {
    checkClock(clock);
    return 1;
  });
  return clock;
}

function checkClock({ endsAtMs }: Clock): void {
  if (performance.now() >= endsAtMs) throw new OutOfTimeError("The graph has taken too long to answer");
}
