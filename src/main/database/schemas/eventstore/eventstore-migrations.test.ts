/*
 * Follows two events through the triggers and the cascade of the event store: one is changed, the
 * other deleted, and the text index and the blobs must show only what is left.
 */
import { expect, it } from "vitest";
import { addRow } from "../../testing/add-row.ts";
import { applicationDatabase } from "../../testing/application-database.ts";

it("finds events by their present text and forgets deleted ones with their payload", async () => {
  const { connection } = await applicationDatabase("eventstore");
  const find = (word: string) =>
    connection.all("SELECT rowid, summary, data FROM events_fts WHERE events_fts MATCH ?", word);
  addRow(connection, "events", { seq: 1, id: "a", summary: "Import started", data: '{"file":"letters"}' });
  addRow(connection, "events", { seq: 2, id: "b", summary: "Import failed" });
  // Goes with event 2 only if the connection enforces foreign keys.
  connection.run("INSERT INTO event_blobs (event_seq, payload, original_size) VALUES (2, x'00', 1)");

  connection.run(`UPDATE events SET data = '{"moved":true}' WHERE seq = 1`);
  connection.run("DELETE FROM events WHERE seq = 2");

  // Both summaries held the word, in another case, which the index ignores.
  expect(find("import")).toEqual([{ rowid: 1, summary: "Import started", data: '{"moved":true}' }]);
  expect(find("moved")).toHaveLength(1);
  // Stood only in the former data of event 1.
  expect(find("letters")).toEqual([]);
  expect(connection.all("SELECT * FROM event_blobs")).toEqual([]);
});
