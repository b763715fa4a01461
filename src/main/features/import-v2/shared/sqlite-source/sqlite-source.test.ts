/*
 * Checks how an import treats another program's SQLite database: reading its columns, telling
 * damage by the error, refusing or warning about an unknown schema, and choosing between the live
 * database and its archived copy. Real databases in temporary folders are used where SQLite itself
 * must answer; the schema gate gets made-up findings and a mocked context.
 */
import { statSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { describe, expect, it, vi } from "vitest";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { enforceSourceSchemaGate } from "./enforce-source-schema-gate.ts";
import { isDamage } from "./is-damage.ts";
import { buildSqliteLiveSourceFallback } from "./live-source-fallback.ts";
import { readTableColumns } from "./read-table-columns.ts";
import { createEmptySchemaFindings } from "./schema-findings.ts";

it("reads the columns of a table", () => {
  const path = join(tempFolder(), "chat.db");
  const database = new Database(path);
  database.exec("CREATE TABLE message (id, text)");
  database.close();
  expect(readTableColumns(path, "message")).toEqual(new Set(["id", "text"]));
  expect(readTableColumns(path, "chat")).toEqual(new Set());
});

// With SQLite's default pages of 4096 bytes, one case leaves the last page incomplete and the
// other removes it whole. The text of 9000 characters doesn't fit into one page, so reading it has
// to reach the end of the file.
it.each([1, 4096])("knows by its failure a database that lacks %i bytes", (missingBytes) => {
  const path = join(tempFolder(), "chat.db");
  const database = new Database(path);
  database.exec("CREATE TABLE message (text); INSERT INTO message VALUES (printf('%9000s', 'long'))");
  database.close();
  truncateSync(path, statSync(path).size - missingBytes);
  const cut = new Database(path);
  // Wrapped in a function so that expect can catch the error, which comes with the query and not
  // when the database is opened.
  const read = () => cut.prepare("SELECT text FROM message").all();
  expect(read).toThrow(expect.toSatisfy(isDamage));
  cut.close();
});

describe("a source with an unknown schema", () => {
  // Both tests share these mocks, and nothing here clears them. The refusal has to be tested
  // first, because it expects that pushWarning was not called yet.
  const context = { logger: { warn: vi.fn() }, pushWarning: vi.fn() };
  const enter = (compatible: boolean | null, isUpdate: boolean) =>
    enforceSourceSchemaGate({
      detection: { compatible, version: "27" },
      findings: { ...createEmptySchemaFindings(), missingTables: ["chat"] },
      isUpdate,
      pluginName: "Messages",
      sourceHint: "/chat.db",
      context: context as never,
    });

  it("may not update a datastore", () => {
    expect(() => enter(false, true)).toThrow(
      "Messages source schema is unrecognized (/chat.db) — likely an OS upgrade changed the source database. " +
        "Refusing to update-sync the existing datastore to protect its data. Missing tables: chat. " +
        "A fresh import into a new datastore is still allowed; plugin support for the new schema is required.",
    );
    // Only false counts as incompatible. With null the gate returns early, so even an update
    // passes, without a warning.
    enter(null, true);
    expect(context.pushWarning).not.toHaveBeenCalled();
  });

  it("may fill a new one, with a warning", () => {
    enter(false, false);
    expect(context.pushWarning).toHaveBeenCalledExactlyOnceWith(
      expect.objectContaining({
        code: "unrecognized-source-schema",
        details: expect.objectContaining({ detectedVersion: "27", missingTables: ["chat"] }),
      }),
    );
  });
});

it("prefers this machine's database to its own archived copy only", () => {
  const path = join(tempFolder(), "NoteStore.sqlite");
  const find = (name: string, resolveDefaultPath = () => path) =>
    buildSqliteLiveSourceFallback({
      archivedManifest: { archive: { type: "file", file: { name } } },
      expectedArchiveName: "NoteStore.sqlite",
      resolveDefaultPath,
      mimeType: "application/x-sqlite3",
    });
  const fail = () => {
    throw new Error("no home folder");
  };
  // The file isn't written yet, so statSync throws, and the fallback turns that into null.
  expect(find("NoteStore.sqlite")).toBeNull();
  writeFileSync(path, "12345");
  expect(find("NoteStore.sqlite")).toEqual({
    source: { type: "file", path, name: "NoteStore.sqlite", size: 5, mimeType: "application/x-sqlite3" },
  });
  // Names are compared exactly, so another case is enough to make the archive count as a foreign
  // one.
  expect(find("notestore.sqlite")).toBeNull();
  // An error while looking for the default path is caught as well, and the archived copy stays in
  // use.
  expect(find("NoteStore.sqlite", fail)).toBeNull();
});
