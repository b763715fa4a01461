/*
 * Tests EnumManager on a real look-up table with a simulated clock, so that the ageing of copies
 * can be checked to the millisecond. Each test starts with new infrastructure and therefore an
 * empty cache.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { QueryConnection } from "./connection/query-connection.ts";
import type { EnumManager } from "./enum-manager.ts";
import { tempInfrastructure } from "./testing/temp-infrastructure.ts";

const ONE_HOUR_MS = 3_600_000;
let enums: EnumManager;
let connection: QueryConnection;

// The clock is replaced before any table is loaded, so load times and later ages come from the
// same simulated time.
beforeEach(() => {
  vi.useFakeTimers();
  const infrastructure = tempInfrastructure();
  enums = infrastructure.enumManager;
  connection = infrastructure.connectionManager.getConnection("notes.db");
  connection.run("CREATE TABLE kind (_id INTEGER PRIMARY KEY, value TEXT)");
  connection.run("INSERT INTO kind VALUES (1, 'letter'), (2, 'photo')");
});

afterEach(() => void vi.useRealTimers());

it("translates both ways and names what is missing", async () => {
  expect(await enums.getEnumIds("notes.db", "kind", ["photo", "letter"])).toEqual(
    new Map([
      ["photo", 2],
      ["letter", 1],
    ]),
  );
  expect(await enums.getEnumValue("notes.db", "kind", 1)).toBe("letter");
  // "photo" exists, yet the whole request fails and names the value that is missing.
  await expect(enums.getEnumIds("notes.db", "kind", ["photo", "film"])).rejects.toMatchObject({
    code: "ENUM_VALUE_NOT_FOUND",
    message: "Enum value 'film' not found in notes.db.kind",
  });
  await expect(enums.getEnumValue("notes.db", "kind", 9)).rejects.toMatchObject({
    code: "ENUM_ID_NOT_FOUND",
  });
});

it("reads a table again once its copy is older than an hour", async () => {
  await enums.getEnumId("notes.db", "kind", "letter");
  connection.run("INSERT INTO kind VALUES (3, 'film')");
  // The age now equals the limit of 3,600,000 ms without exceeding it, so the old copy still
  // answers and does not know "film". One more millisecond makes it expire, and the table is read
  // again.
  vi.advanceTimersByTime(ONE_HOUR_MS);
  await expect(enums.getEnumId("notes.db", "kind", "film")).rejects.toThrow();
  vi.advanceTimersByTime(1);
  expect(await enums.getEnumId("notes.db", "kind", "film")).toBe(3);
});

it("loads what it can in advance and forgets one database at a time", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  // The missing table comes first, which shows that its failure is reported and does not keep
  // "kind" from being loaded.
  await enums.preloadEnums("notes.db", ["missing", "kind"]);
  expect(warn).toHaveBeenCalledOnce();
  expect(enums.getStats().entries).toMatchObject([{ key: "notes.db:kind", valueCount: 2 }]);
  // Must remove nothing: "notes" is merely the beginning of the name "notes.db".
  enums.clearCache("notes");
  expect(enums.getStats().cachedTables).toBe(1);
  enums.clearCache("notes.db");
  expect(enums.getStats().cachedTables).toBe(0);
});
