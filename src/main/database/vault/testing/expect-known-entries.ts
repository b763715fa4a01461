import { expect } from "vitest";
import { parseRecord, recordOf } from "../../../../../shared/values.ts";
import type { QueryConnection } from "../../connection/query-connection.ts";

const DAY_MS = 24 * 60 * 60 * 1000;

interface Block {
  readonly _id: number;
  readonly container: number | null;
  readonly is_entry: number;
}

/** Whether `block_entry` holds what the blocks and their dates say, looked up one by one. */
export function expectKnownEntries(vault: QueryConnection, message?: string): void {
  const blocks = new Map(vault.all<Block>("SELECT * FROM block ORDER BY _id").map((row) => [row._id, row]));
  const findEntry = (id: number | null, passed: readonly number[] = []): number | undefined => {
    const block = id === null || passed.includes(id) ? undefined : blocks.get(id);
    return block?.is_entry ? block._id : block && findEntry(block.container, [...passed, block._id]);
  };
  const entries = [...blocks.keys()].flatMap((block) => {
    const entry = findEntry(block);
    return entry === undefined ? [] : { block, entry, start: findStart(vault, entry) };
  });
  expect(vault.all("SELECT * FROM block_entry ORDER BY block"), message).toEqual(entries);
}

function findStart(vault: QueryConnection, entry: number): number | null {
  const dates = vault.all<{ type: string; date: number }>(
    `SELECT name.type, date_value AS date FROM block_dates JOIN block_date_types AS name ON name._id = block_dates.type
     WHERE block = ?`,
    entry,
  );
  const start = dates.find(({ type }) => type === "startDate")?.date;
  if (start === undefined) return null;
  const { metadata } = vault.get<{ metadata: string | null }>(
    "SELECT metadata FROM block WHERE _id = ?",
    entry,
  )!;
  const { entity } = parseRecord(metadata) ?? {};
  const isTimed = recordOf(entity).type === "Event" && !recordOf(recordOf(entity).properties).is_all_day;
  const isDay = start !== 0 && !isTimed && dates.every(({ date }) => date % DAY_MS === 0);
  return isDay || start % DAY_MS !== 0 ? start : start + 1;
}
