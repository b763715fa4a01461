import type Database from "better-sqlite3";
import { type RawBuilder, sql } from "kysely";
import { SupersededError } from "./superseded-error.ts";

/** Shared between a reader's thread and the main part: 1 as soon as nobody waits for the running query any more. */
export type InterruptionCell = Int32Array<SharedArrayBuffer>;

/** A question to the cell takes longer than a look at a short text. */
const ROWS_BETWEEN_LOOKS = 1024;

const prepared = new WeakSet<Database.Database>();
let current: InterruptionCell | undefined;

export const createInterruptionCell = (): InterruptionCell =>
  new Int32Array(new SharedArrayBuffer(Int32Array.BYTES_PER_ELEMENT));

export const interrupt = (cell: InterruptionCell): void => void Atomics.store(cell, 0, 1);

export const isInterrupted = (cell: InterruptionCell): boolean => Atomics.load(cell, 0) === 1;

/** What queries this thread runs meanwhile can be interrupted. */
export function runInterruptibly<Result>(cell: InterruptionCell | undefined, work: () => Result): Result {
  current = cell;
  try {
    return work();
  } finally {
    current = undefined;
  }
}

/** Always true, for queries that look through very many blocks: it ends them when nobody waits any more. */
export function isStillWanted(database: Database.Database, id = "block._id"): RawBuilder<never> {
  if (!prepared.has(database)) {
    database.function("is_still_wanted", { deterministic: false }, () => {
      if (current && isInterrupted(current)) throw new SupersededError();
      return 1;
    });
    prepared.add(database);
  }
  return sql`(${sql.ref(id)} % ${sql.lit(ROWS_BETWEEN_LOOKS)} OR is_still_wanted())`;
}
