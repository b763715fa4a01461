/*
 * Runs the event store writer against a real database and checks what ends up in its tables. The
 * cases cover rows that SQLite refuses, a lock held by another connection, a closed connection,
 * secrets in payloads and summaries, and payloads too large to stay in their row. The last case
 * tests the redaction of tool calls by itself, without a database.
 */
import Database from "better-sqlite3";
import { expect, it, onTestFinished } from "vitest";
import { applicationDatabase } from "../../database/testing/application-database.ts";
import { RedactorRegistry } from "../action-registry/redactor-registry.ts";
import { EventBlobReader } from "./event-blob-reader.ts";
import type { EventStoreRow } from "./event-store-row.ts";
import { EventStoreWriter } from "./event-store-writer.ts";
import { redactToolCallContent } from "./redact-tool-call-content.ts";

/**
 * The ids come back in the order of their numbers, so comparing them checks the order of writing
 * as well as what was kept.
 */
async function openWriter() {
  const { connection } = await applicationDatabase("eventstore");
  const ids = () => connection.all("SELECT id FROM events ORDER BY seq").map(({ id }) => id);
  return { connection, ids, writer: new EventStoreWriter(connection.raw, new RedactorRegistry()) };
}

/**
 * The given fields are spread last, so a test can override any default, even with values that the
 * row type forbids.
 */
function row(id: string, fields: Partial<Record<keyof EventStoreRow, unknown>> = {}): EventStoreRow {
  const empty = {
    causation: null,
    actor: null,
    interface: null,
    vault_id: null,
    duration_ms: null,
    tags: null,
  };
  const event = { timestamp: 1, type: "note.saved", correlation: "c", source: "notes", summary: "Saved" };
  return { id, ...event, ...empty, data: null, refs: null, ...fields } as EventStoreRow;
}

it("loses only the rows that can't be stored", async () => {
  const { connection, ids, writer } = await openWriter();
  const rows = Array.from({ length: 2000 }, (_, index) => row(`e${index}`));
  // This id is already taken by the fourth row, so the insert is refused. The row at 800 fails for
  // its missing correlation. Both are in the middle of the batch, to show that the rows before and
  // after them survive: 1998 of 2000.
  rows[700] = row("e3");
  rows[800] = row("nameless", { correlation: null });
  // Odd but storable: a list, a record, a bigint and a text that is no JSON have to be converted,
  // not dropped.
  rows[900] = row("e900", { tags: ["a", "b"], actor: { id: 1 }, duration_ms: 5n, data: "no JSON" });
  for (const each of rows) writer.buffer(each);
  writer.flush();
  expect(ids()).toEqual(rows.filter((_, index) => index !== 700 && index !== 800).map(({ id }) => id));
  expect(connection.get("SELECT tags, actor FROM events WHERE id = 'e900'")).toEqual({
    tags: '["a","b"]',
    actor: '{"id":1}',
  });
});

it("waits for another program's lock without holding up the application", async () => {
  const { connection, ids, writer } = await openWriter();
  const other = new Database(connection.raw.name);
  onTestFinished(() => void other.close());
  // Takes the write lock from a second connection to the same file, so the flush below finds the
  // database busy.
  other.exec("BEGIN IMMEDIATE");
  writer.buffer(row("a"));
  writer.flush();
  writer.buffer(row("b"));
  expect([ids(), writer.pendingCount]).toEqual([[], 2]);
  // The flush sets the waiting time to zero for its own write only; afterwards the connection must
  // have its old one again.
  expect(connection.raw.pragma("busy_timeout", { simple: true })).toBeGreaterThan(0);
  other.exec("COMMIT");
  writer.flush();
  expect([ids(), writer.pendingCount]).toEqual([["a", "b"], 0]);
});

it("keeps its rows when the connection is gone", async () => {
  const { connection, writer } = await openWriter();
  writer.buffer(row("a"));
  connection.raw.close();
  writer.flush();
  writer.insertEvent(row("b"));
  // Only "a" is still pending: a flush keeps its rows on a closed connection, while a direct
  // insert isn't buffered and "b" is gone.
  expect([writer.isConnectionOpen(), writer.pendingCount]).toEqual([false, 1]);
});

it("never stores a secret, nor what an imported text says", async () => {
  const { connection, writer } = await openWriter();
  const key = "sk-marked-7f3a9c51";
  const secrets = {
    apiKey: "one-secret",
    headers: { Authorization: 'two-"secret"' },
    refresh_token: "three-secret",
  };
  // These names contain "token" without being secrets, so masking by name must leave them alone.
  const harmless = { totalTokens: 12, tokenizer: "bpe" };
  writer.buffer(row("a", { data: JSON.stringify({ ...secrets, ...harmless }) }));
  writer.buffer(
    row("b", { data: JSON.stringify({ text: "x".repeat(20_000), hint: key }), summary: `Used ${key}` }),
  );
  const imported = { datastoreName: "Letters", reason: "interrupted", error: "In: Dear Ada" };
  writer.buffer(
    row("c", { type: "import.failed", data: JSON.stringify(imported), summary: "Letters failed — Dear Ada" }),
  );
  writer.flush();

  const rows = ["events", "operations", "event_blobs"].flatMap((table) =>
    connection.all(`SELECT * FROM ${table}`),
  );
  // A blob comes back as a Buffer, and String turns it into its text. Without that it would be
  // serialised as byte numbers, in which no secret could be found.
  const text = JSON.stringify(rows.map((each) => Object.values(each).map(String)));
  // The first pattern ends in a backslash: it finds the rest of the quoted secret if masking stops
  // at an escaped quote.
  for (const secret of ["secret\\", "-secret", key, "Dear Ada"]) expect(text).not.toContain(secret);
  const dataOf = (id: string) =>
    JSON.parse(connection.get<{ data: string }>("SELECT data FROM events WHERE id = ?", id)!.data);
  expect(dataOf("a")).toMatchObject(harmless);
  expect(dataOf("c")).toMatchObject({ datastoreName: "Letters", reason: "interrupted" });
});

it("moves large payloads aside, and leaves by what the event is recognised", async () => {
  const { connection, writer } = await openWriter();
  const blocks = Array.from({ length: 5000 }, (_, index) => index);
  const short = { "kestrune.tool.empty": true, datastoreId: 7, name: "Letters" };
  // The list and the text of 201 characters are expected to leave the row, while the short values
  // and the thread id remain in it.
  const payload = { ...short, blocks, context: { threadId: "t1" }, text: "x".repeat(201) };
  writer.buffer(row("a", { data: JSON.stringify(payload) }));
  writer.flush();

  const { seq, data } = connection.get<{ seq: number; data: string }>("SELECT seq, data FROM events")!;
  const size = JSON.stringify(payload).length;
  expect(JSON.parse(data)).toEqual({ ...short, context: { threadId: "t1" }, blobSeq: seq, size });
  expect(new EventBlobReader(connection.raw).getPayload(seq)).toEqual(payload);

  // Without its table the blob insert can't be prepared, so a new writer has to shorten the
  // payload instead of moving it.
  connection.run("DROP TABLE event_blobs");
  const plainWriter = new EventStoreWriter(connection.raw);
  plainWriter.insertEvent(row("b", { data: JSON.stringify(payload) }));
  const truncated = connection.get<{ data: string }>("SELECT data FROM events WHERE id = 'b'")!;
  expect(JSON.parse(truncated.data)).toMatchObject({ ...short, truncated: true, size });
  expect(new EventBlobReader(connection.raw).getPayload(seq)).toBeNull();
});

it("hides the content of written files, and nothing else", () => {
  // Five characters but seven bytes in UTF-8, since "ü" and "ß" take two each; the size expected
  // below is that of the bytes.
  const args = { path: "a.txt", content: "Grüße" };
  expect(redactToolCallContent({ toolName: "fs.workspace.write", args, step: 1 })).toEqual({
    toolName: "fs.workspace.write",
    args: { path: "a.txt", content: "[REDACTED]", contentBytes: 7, contentRedacted: true },
    step: 1,
  });
  const other = { toolName: "note.write", args };
  // Not just equal but the same object: a call with nothing to hide isn't copied.
  expect(redactToolCallContent(other)).toBe(other);
});
