import { randomUUID } from "node:crypto";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { toCsvLine } from "../../../features/import-v2/packages/csv-line.ts";
import { DATASTORE_HEALTH_SCHEMA_VERSION } from "../../../features/import-v2/packages/datastore-health.ts";
import { DATASTORE_EVENT_SCHEMA_VERSION } from "../../../features/import-v2/packages/datastore-trace-event.ts";
import { appendDatastoreEvent } from "../../../features/import-v2/packages/event-trace.ts";
import { tempFileSystem } from "../../../filesystem/api/testing/temp-file-system.ts";
import { bindServices } from "../../testing/bind-services.ts";
import { startDatastores, VAULT } from "../testing/start-datastores.ts";

const MAIL = { vaultId: VAULT, datastoreGuid: "mail" };
const HEALTH = {
  schemaVersion: DATASTORE_HEALTH_SCHEMA_VERSION,
  datastoreGuid: "mail",
  generatedAt: "2026-01-01T00:00:00.000Z",
  pendingCompactionCount: 0,
  indexIntegrity: "ok",
  lastReconcile: null,
  invariantSummary: null,
  lastCommittedEventSequence: 2,
  derivedStateAbandoned: null,
};

/** The files lie in the folder of the datastore "mail". */
async function inspect(files: Readonly<Record<string, string | object>>) {
  const { add, subsystem, vault } = await startDatastores();
  const entries = Object.entries(files).map(([path, content]) => [
    `${VAULT}/datastores/mail/${path}`,
    typeof content === "string" ? content : JSON.stringify(content),
  ]);
  const { folder, infrastructure } = tempFileSystem(Object.fromEntries(entries));
  bindServices({ FileSystemInfra: infrastructure });
  add("Mail");
  const types = { import: 1, update: 2, delete: 3, rewind: 8 };
  const addEvent = (type: keyof typeof types, ctime: number, values: object) => {
    const eventId = addRow(vault, "event", { guid: randomUUID(), type: types[type], ctime });
    addRow(vault, `event_${type}`, { event_id: eventId, datastore_guid: "mail", ...values });
    return eventId;
  };
  const datastoreDir = join(folder, VAULT, "datastores/mail");
  return { addEvent, datastoreDir, history: subsystem.parts.history, vault };
}

it.each([
  [{ ".health.json": HEALTH }, { found: true, health: HEALTH }],
  [{ "events/1/metadata.json": {} }, { found: false, reason: "sidecar-missing" }],
  [{ ".health.json": "{" }, { found: false, reason: "sidecar-corrupt" }],
  [
    { ".health.json": { ...HEALTH, schemaVersion: "v9" } },
    { found: false, reason: "schema-version-mismatch" },
  ],
  [{}, { found: false, reason: "datastore-not-found" }],
])("tells in what state the files are (%j)", async (files, answer) => {
  const { history } = await inspect(files);
  expect(await history.handleDatastoreHealth(MAIL)).toEqual(answer);
});

it("lists what happened to the files, without saying where they lie", async () => {
  const { datastoreDir, history } = await inspect({ ".events.log": "" });
  const schemaVersion = DATASTORE_EVENT_SCHEMA_VERSION;
  for (const ts of ["2026-01-01T00:00:00.000Z", "2026-01-02T00:00:00.000Z"]) {
    await appendDatastoreEvent(datastoreDir, {
      type: "unlink-failed",
      schemaVersion,
      ts,
      at: ts,
      errno: "13",
      errnoCode: "EACCES",
      path: join(datastoreDir, "events/1/a.png"),
      context: "compaction",
    });
  }
  const list = (sinceIsoTimestamp?: string) =>
    history.handleDatastoreEvents({ ...MAIL, limit: 10, sinceIsoTimestamp });
  expect(await list()).toMatchObject({ found: true, totalReturned: 2 });
  const { events } = (await list("2026-01-01T00:00:00.000Z")) as { events: object[] };
  const payload = { path: "events/1/a.png", errnoCode: "EACCES" };
  expect(events).toMatchObject([{ type: "unlink-failed", ts: "2026-01-02T00:00:00.000Z", payload }]);
});

it("gives the changes of an event page by page, also when they change meanwhile", async () => {
  const lines = (count: number) =>
    Array.from({ length: count }, (_, index) => toCsvLine([`block-${index}`, `"Ünï",\n${index}`])).join("");
  const header = "sourceUid,content\n";
  const { datastoreDir, history } = await inspect({
    "events/1/metadata.json": {},
    "events/1/blocks.csv": header + lines(1),
    "events/2/metadata.json": {},
    "events/2/blocks_diff.csv": `# kestrune.blocks-diff v2\n${header}${lines(4)}`,
    "events/3/resources/a.png": "",
  });
  const read = (eventSequence: number, pageOffset = 0) =>
    history.handleDatastoreDiffPage({ ...MAIL, eventSequence, pageOffset, pageSize: 2 });
  expect(await read(1)).toMatchObject({ isInitialFallback: true, hasMore: false, nextPageOffset: 1 });
  expect(await read(2)).toMatchObject({ isInitialFallback: false, hasMore: true, nextPageOffset: 2 });
  const third = { sourceUid: "block-2", content: '"Ünï",\n2' };
  expect(await read(2, 2)).toMatchObject({ rows: [third, {}], hasMore: true, nextPageOffset: 4 });
  expect(await read(2, 4)).toMatchObject({ rows: [], hasMore: false, nextPageOffset: 4 });
  expect(await read(3)).toEqual({ found: false, reason: "csv-missing" });
  expect(await read(4)).toEqual({ found: false, reason: "event-not-found" });

  writeFileSync(join(datastoreDir, "events/2/blocks_diff.csv"), `${header}x,1\ny,2\nz,3\n`);
  expect(await read(2, 2)).toMatchObject({ rows: [{ sourceUid: "z" }], hasMore: false });
});

it("tells what one event did, unless it left nothing", async () => {
  const { addEvent, history } = await inspect({
    "events/4/metadata.json": { datasourceName: "mbox", stats: { deleted: 2, added: 1, modified: 0 } },
    "events/4/resources/a.png": "123",
    "events/5/metadata.json": "{",
  });
  const metadata = JSON.stringify({ actualBlocksDeleted: 0 });
  const update = addEvent("update", 1, { event_sequence: 4, metadata });
  const broken = addEvent("update", 2, { event_sequence: 5 });
  const rewind = addEvent("rewind", 3, { event_sequence: 6 });
  const tell = (eventId: number, eventSequence: number | null) =>
    history.handleDatastoreEventMetadata({ ...MAIL, eventId, eventSequence });
  expect(await tell(update, 4)).toMatchObject({
    found: true,
    previousSequence: 3,
    sourceSizeBytes: null,
    counts: { labeledDeleted: 2, actualBlocksDeleted: 0, cascadeDeletedBlocks: null, cascadeInclusive: true },
  });
  expect(await tell(broken, 5)).toEqual({ found: false, reason: "metadata-corrupt" });
  expect(await tell(rewind, 6)).toEqual({ found: false, reason: "event-not-found" });
  expect(await tell(9, null)).toEqual({ found: false, reason: "no-package" });
});

it("tells a datastore's history and how it has grown", async () => {
  const { addEvent, history } = await inspect({});
  const path = (sequence: number) => `vault://${VAULT}/datastores/mail/events/${sequence}/metadata.json`;
  const first = { event_sequence: 1, event_package_path: path(1), added_blocks: 100, added_root_blocks: 10 };
  const second = { event_sequence: 2, event_package_path: path(2), added_blocks: 20, deleted_blocks: 5 };
  addEvent("import", 1, first);
  addEvent("update", 2, { ...second, word_count: 7 });
  const { rows, nextCursor: cursor } = await history.handleDatastoreHistory({ ...MAIL, limit: 1 });
  expect(rows).toMatchObject([{ eventType: "update", eventSequence: 2, archivePolicy: "full" }]);
  const rest = await history.handleDatastoreHistory({ ...MAIL, limit: 1, cursor });
  expect(rest).toMatchObject({ rows: [{ eventSequence: 1 }], hasMore: false });
  expect(await history.handleDatastoreHistoryStats(MAIL)).toMatchObject({
    series: [{ eventSequence: 1 }, { eventSequence: 2, deletedBlocks: 5 }],
    latest: { totalBlocks: 115, rootBlocks: 10, wordCount: 7 },
    cumulative: { addedBlocks: 120, deletedBlocks: 5 },
  });
  expect(await history.handleDatastoreReclaimReport(MAIL)).toMatchObject({ keptCount: 2, prunableCount: 0 });
});
