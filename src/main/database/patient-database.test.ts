/*
 * Plays another program with a second connection that locks the same file, and compares what users
 * of PatientDatabase read with what the file really holds.
 */
import Database from "better-sqlite3";
import { expect, it, onTestFinished } from "vitest";
import { PatientDatabase } from "./patient-database.ts";
import { tempInfrastructure } from "./testing/temp-infrastructure.ts";

const NOTES = "SELECT text FROM note ORDER BY rowid";

function openNotes() {
  const { connectionManager } = tempInfrastructure();
  connectionManager.getRawConnection("notes.db").exec("CREATE TABLE note (text UNIQUE)");
  const notes = new PatientDatabase(connectionManager, "notes.db");
  const other = new Database(connectionManager.getDatabasePath("notes.db"));
  onTestFinished(() => void other.close());
  const add = (text: string) =>
    notes.write((connection) => connection.run("INSERT INTO note VALUES (?)", text).changes);
  return {
    connectionManager,
    other,
    add,
    read: () => notes.connection.all<{ text: string }>(NOTES).map(({ text }) => text),
    stored: () => other.prepare(NOTES).pluck().all(),
  };
}

it("reads and writes on while another program locks the file, which gets everything afterwards", async () => {
  const { other, add, read, stored } = openNotes();
  add("first");
  // Takes the write lock but lets others read, so stored() and the copying into memory still work.
  other.exec("BEGIN IMMEDIATE");
  // The first call meets the lock and makes the copy, the second goes straight to it.
  expect([add("second"), add("third")]).toEqual([1, 1]);
  // The copy keeps the table's constraints, and a change that fails there isn't queued for the
  // file.
  expect(() => add("second")).toThrow("UNIQUE");
  expect(read()).toEqual(["first", "second", "third"]);
  expect(stored()).toEqual(["first"]);
  other.exec("COMMIT");
  // Polls, as the file is tried again only after 200 ms.
  await expect.poll(stored).toEqual(["first", "second", "third"]);
  add("fourth");
  expect(stored()).toEqual(read());
});

it("writes what waits before the database closes", async () => {
  const { connectionManager, other, add, stored } = openNotes();
  other.exec("BEGIN IMMEDIATE");
  add("last");
  // Frees the file, but closing follows before the retry is due, so finish() has to write the row.
  other.exec("COMMIT");
  await connectionManager.closeAllConnections();
  expect(stored()).toEqual(["last"]);
});
