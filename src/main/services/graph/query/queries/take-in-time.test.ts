/*
 * Checks `takeInTime` on a real SQLite statement that is cut short while its rows are being read.
 */
import Database from "better-sqlite3";
import { expect, it } from "vitest";
import { isInTime, limitTime } from "../time-limit.ts";
import { takeInTime } from "./take-in-time.ts";

it("keeps what a statement has found when the time ends it", () => {
  const database = new Database(":memory:");
  const read = (limitMs: number) => {
    limitTime(database, limitMs);
    const rows = database.prepare(`
      WITH RECURSIVE number (rowid) AS (SELECT 1 UNION ALL SELECT rowid + 1 FROM number LIMIT 3000)
      SELECT rowid FROM number WHERE ${isInTime("number")}`);
    // The limit lies above the 3000 rows, so only the time can truncate.
    const { found, truncated } = takeInTime(rows.iterate(), 5000);
    return { count: found.length, truncated };
  };
  // Even without any time 1023 rows come through: the statement ends at the 1024th, not at the
  // first.
  expect(read(0)).toEqual({ count: 1023, truncated: true });
  expect(read(60_000)).toEqual({ count: 3000, truncated: false });
});
