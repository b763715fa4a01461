import { expect, it } from "vitest";
import type { QueryConnection } from "../../connection/query-connection.ts";
import { addRow, tempVault } from "../testing/temp-vault.ts";
import {
  createEventRecord,
  insertDeleteEvent,
  insertExportEvent,
  insertRewindEvent,
} from "./event-writers.ts";
import { buildTypedEventRow, recordTypedEvent } from "./record-typed-event.ts";

const STATISTICS = {
  datastore: { blockCount: 9, wordCount: 90, charCount: 900 },
  activity: {
    blocksAdded: 1,
    rootBlocksAdded: 2,
    blocksModified: 3,
    rootBlocksModified: 4,
    blocksUnchanged: 5,
  },
};

function eventLog() {
  const vault = tempVault();
  const datastoreId = addRow(vault, "datastore", { guid: "g", datasource: addRow(vault, "datasource", {}) });
  return { vault, datastoreId, client: clientOf(vault) };
}

function clientOf(vault: QueryConnection) {
  return {
    execute: async (sql: string, parameters: readonly unknown[] = []) => {
      const statement = vault.raw.prepare<unknown[], Record<string, unknown>>(sql);
      if (statement.reader) return { rows: statement.all(...parameters) };
      statement.run(...parameters);
      return { rows: [] };
    },
  };
}

function importOf(refs: {
  eventType?: string;
  eventSequence?: number;
  eventId?: number;
  datastoreId?: number;
}) {
  return {
    importId: "import-1",
    refs: { eventId: 1, datastoreId: 1, datastoreGuid: "g", datastoreName: "My mail/2024", ...refs },
    executionContext: { vaultId: "vault-1a" },
    input: {
      metadata: { datastoreName: "given", folder: "Inbox" },
      datasourceName: "mbox",
      source: { type: "file", path: "/home/ann/mail", password: "secret" },
    },
  };
}

it("numbers known kinds of events alike in every vault and adds unknown ones", async () => {
  const { vault, client } = eventLog();
  for (const kind of ["rewind", "merge", "merge"])
    await createEventRecord(client, kind, `${kind}-${Math.random()}`);
  expect(vault.all("SELECT type FROM event")).toEqual([{ type: 8 }, { type: 9 }, { type: 9 }]);
});

it("describes the package that an import wrote, and none where it wrote none", () => {
  const withPackage = buildTypedEventRow(importOf({ eventSequence: 3 }), STATISTICS);
  expect(withPackage).toMatchObject({
    eventSequence: 3,
    noPackage: 0,
    eventPackagePath: "vault://vault-1a/datastores/g/events/3/metadata.json",
  });
  expect(JSON.parse(withPackage.metadata ?? "")).toEqual({
    datastoreName: "My mail/2024",
    folder: "Inbox",
    datasourceName: "mbox",
    csvFileName: "import-1_My_mail_2024.csv",
    sourceDomain: "mbox",
    sourceUri: "/home/ann/mail",
  });
  expect(buildTypedEventRow(importOf({}), STATISTICS)).toMatchObject({
    eventSequence: null,
    noPackage: 1,
    eventPackagePath: null,
  });
});

it.each([
  ["import", "event_import", { added_blocks: 1, added_root_blocks: 2, word_count: 90, character_count: 900 }],
  [
    "update",
    "event_update",
    { added_blocks: 1, changed_blocks: 3, unchanged_blocks: 5, deleted_root_blocks: 0 },
  ],
  [
    "reparse",
    "event_reparse",
    { total_blocks: 9, reparsed_blocks: 3, reparsed_root_blocks: 4, trigger: "manual" },
  ],
])("records an %s in %s", async (eventType, table, columns) => {
  const { vault, client, datastoreId } = eventLog();
  const eventId = await createEventRecord(client, eventType, "event-1");
  const context = importOf({ eventType, eventId, datastoreId, eventSequence: 3 });
  await recordTypedEvent(client, context, STATISTICS);
  expect(vault.all(`SELECT * FROM ${table}`)).toMatchObject([
    {
      event_id: eventId,
      datastore: datastoreId,
      datastore_guid: "g",
      event_sequence: 3,
      verified_at: null,
      ...columns,
    },
  ]);
});

it("leaves rewinds to their own writer", async () => {
  const { vault, client, datastoreId } = eventLog();
  const rewind = importOf({ eventType: "rewind" });
  await expect(recordTypedEvent(client, rewind, STATISTICS)).rejects.toThrow("cannot record a rewind");

  const eventId = await createEventRecord(client, "rewind", "event-1");
  const update = buildTypedEventRow(importOf({ eventType: "update", eventId, datastoreId }), STATISTICS);
  if (!("changedBlocks" in update)) throw new Error("not an update");
  const target = { targetSequence: 2, sourceTipSequence: 5 };
  await insertRewindEvent(client, {
    ...update,
    ...target,
    reconstructedBlockCount: 7,
    reconstructedResourceCount: null,
  });
  expect(vault.all("SELECT * FROM event_rewind")).toMatchObject([
    {
      changed_blocks: 3,
      target_sequence: 2,
      source_tip_sequence: 5,
      reconstructed_block_count: 7,
      no_package: 1,
    },
  ]);
});

it("records deletions and exports by the datastore's lasting identity", async () => {
  const { vault, client } = eventLog();
  const datastore = { datastoreId: null, datastoreGuid: "gone" };
  const deletion = await createEventRecord(client, "delete", "event-1");
  await insertDeleteEvent(client, {
    eventId: deletion,
    ...datastore,
    deletedBlocks: 5,
    deletedRootBlocks: 1,
  });
  const exported = await createEventRecord(client, "export", "event-2");
  await insertExportEvent(client, {
    eventId: exported,
    ...datastore,
    targetFormat: "markdown",
    outputPath: "/out",
    totalBlocks: 5,
    filesCreated: 2,
    totalBytes: 640,
    qualityScore: 0.5,
    durationMs: 12,
    metadata: "{}",
  });
  expect(vault.all("SELECT * FROM event_delete")).toMatchObject([{ datastore: null, deleted_blocks: 5 }]);
  expect(vault.all("SELECT * FROM event_export")).toMatchObject([{ quality_score: 0.5, metadata: "{}" }]);
});
