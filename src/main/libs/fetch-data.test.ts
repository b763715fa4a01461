import { writeFileSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, it, vi } from "vitest";
import { fetchDataLenient } from "./fetch-data-lenient.ts";
import { fetchDataStrict } from "./fetch-data-strict.ts";
import { tempFolder } from "./testing/temp-folder.ts";

it("tells a file that is no database from a query that it can't answer", () => {
  const folder = tempFolder();
  const path = join(folder, "chats.db");
  const database = new Database(path);
  database.exec("CREATE TABLE chat (id); INSERT INTO chat VALUES (1)");
  database.close();
  const noDatabase = join(folder, "chats.txt");
  writeFileSync(noDatabase, "no database".repeat(100));
  const good = { query: "SELECT id FROM chat", label: "chats" };
  const bad = { query: "SELECT id FROM message", label: "messages" };
  const log = vi.spyOn(console, "error").mockReturnValue();

  expect(fetchDataStrict(good, path)).toEqual([{ id: 1 }]);
  expect(fetchDataLenient(good, path)).toEqual([{ id: 1 }]);
  expect(() => fetchDataStrict(bad, path)).toThrow(
    expect.objectContaining({
      phase: "query",
      message: expect.stringContaining(`'messages' failed (db: ${path})`),
    }),
  );
  expect(fetchDataLenient(bad, path)).toBeUndefined();
  expect(log).toHaveBeenCalledWith("Query failed:", "messages", path, "no such table: message");
  for (const unreadable of [noDatabase, join(folder, "gone.db")]) {
    expect(() => fetchDataStrict(good, unreadable)).toThrow(expect.objectContaining({ phase: "open" }));
    expect(() => fetchDataLenient(good, unreadable)).toThrow(/not a database|unable to open/);
  }
});

it("changes the journal of a database only when it may write", () => {
  const path = join(tempFolder(), "chats.db");
  new Database(path).exec("CREATE TABLE chat (id)").close();
  const journal = { query: "PRAGMA journal_mode", label: "journal" };
  expect(fetchDataStrict(journal, path)).toEqual([{ journal_mode: "delete" }]);
  expect(fetchDataStrict(journal, path, false)).toEqual([{ journal_mode: "wal" }]);
});
