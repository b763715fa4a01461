import Database from "better-sqlite3";
import { beforeEach, describe, expect, it } from "vitest";
import type { QueryConnection } from "../connection/query-connection.ts";
import { DatabaseAPI } from "../database-api.ts";
import { datastoreDeletionEventExists } from "../datastore-lookups.ts";
import { tempInfrastructure } from "../testing/temp-infrastructure.ts";
import { agentContext, appContext, userContext } from "../testing/test-contexts.ts";
import { initializeVaultDatabase } from "../vault/initialize-vault-database.ts";
import { addRow } from "../vault/testing/temp-vault.ts";
import {
  prepareDatastoreDeletion,
  recordDatastoreDeletion,
  renameDatastore,
  updateDatastoreDescription,
} from "./datastore-lifecycle.ts";
import { type ExportCompletion, recordExportCompletion } from "./export-events.ts";

const vaultId = "vault-1a";
const NOTES = 1;
const LETTERS = 2;
let api: DatabaseAPI;
let vault: QueryConnection;

beforeEach(async () => {
  const infrastructure = tempInfrastructure({}, vaultId);
  await initializeVaultDatabase(new DatabaseAPI(appContext(), infrastructure), vaultId);
  api = new DatabaseAPI(userContext(vaultId), infrastructure);
  vault = api.vault(vaultId);
  const datasource = addRow(vault, "datasource", { name: "Mail" });
  addRow(vault, "datastore", { _id: NOTES, guid: "notes", name: "Notes", datasource });
  addRow(vault, "datastore", { _id: LETTERS, guid: "letters", name: "Letters", datasource });
});

describe("a datastore", () => {
  it("tells what its deletion removes", async () => {
    const add = (root_id: number | null) =>
      addRow(vault, "block", { datastore: NOTES, container: null, root_id });
    const root = add(null);
    for (const root_id of [root, root, null]) add(root_id);
    vault.run("UPDATE block SET is_entry = 1 WHERE root_id IS NULL");

    expect(await prepareDatastoreDeletion(api, { vaultId: "1a", datastoreId: NOTES })).toEqual({
      success: true,
      datastore: { _id: NOTES, guid: "notes", name: "Notes", datasourceName: "Mail" },
      blockCount: 4,
      rootBlockCount: 2,
      entryCount: 2,
    });
    expect(await prepareDatastoreDeletion(api, { vaultId, datastoreId: 9 })).toEqual({
      success: false,
      datastore: null,
      blockCount: 0,
      rootBlockCount: 0,
      error: "Datastore not found",
    });
  });

  it("leaves a record of its deletion", async () => {
    const deletion = { vaultId, datastoreGuid: "notes", deletedBlocks: 4, deletedRootBlocks: 2 };
    const event = await recordDatastoreDeletion(api, deletion);

    expect(event).toMatchObject({ success: true });
    expect(
      vault.get(
        `SELECT guid, event_type.type, datastore, datastore_guid, deleted_blocks, deleted_root_blocks
         FROM event JOIN event_type ON event_type._id = event.type JOIN event_delete ON event_id = event._id`,
      ),
    ).toEqual({
      guid: event.success && event.eventGuid,
      type: "delete",
      datastore: null,
      datastore_guid: "notes",
      deleted_blocks: 4,
      deleted_root_blocks: 2,
    });
    expect(await datastoreDeletionEventExists(api, vaultId, "notes")).toBe(true);
  });

  it("gets no name that another one has in some letter case", async () => {
    const rename = (datastoreId: number, newName: string) =>
      renameDatastore(api, { vaultId, datastoreId, newName });
    expect(await rename(NOTES, "notes")).toEqual({ success: true, oldName: "Notes", newName: "notes" });
    expect(await rename(LETTERS, "NOTES")).toEqual({
      success: false,
      error: "A datastore with this name already exists",
    });
    expect(await rename(9, "Bills")).toEqual({ success: false, error: "Datastore not found" });
  });

  it("keeps its description exactly as given", async () => {
    const description = `Ann's "best" letters'); DROP TABLE block; --`;
    expect(await updateDatastoreDescription(api, { vaultId, datastoreId: NOTES, description })).toMatchObject(
      { success: true },
    );
    expect(vault.get("SELECT description FROM datastore WHERE _id = ?", NOTES)).toEqual({ description });
    expect(await updateDatastoreDescription(api, { vaultId, datastoreId: 9, description })).toEqual({
      success: false,
      error: "Datastore not found",
    });
  });

  it("is not changed by an agent that may only read", async () => {
    api = new DatabaseAPI(agentContext("trusted", vaultId), api.infra);
    expect(await renameDatastore(api, { vaultId, datastoreId: NOTES, newName: "Mine" })).toEqual({
      success: false,
      error: `Permission denied: write on ${vaultId}.db/datastore`,
    });
    expect(await prepareDatastoreDeletion(api, { vaultId, datastoreId: NOTES })).toMatchObject({
      success: true,
    });
  });
});

describe("a finished export", () => {
  const completion = (datastoreGuid: string): ExportCompletion => ({
    dbPath: vault.raw.name,
    datastoreId: null,
    datastoreGuid,
    datastoreName: "Notes",
    targetFormat: "markdown",
    outputPath: "/exports/notes",
    totalBlocks: 4,
    filesCreated: 1,
    totalBytes: 1200,
    qualityScore: 0.9,
    durationMs: 35,
  });

  it("is recorded, also in a vault from before there were such records", async () => {
    vault.run("DROP TABLE event_export");
    vault.run("DELETE FROM event_type WHERE type = 'export'");

    expect(await recordExportCompletion(completion("notes"))).toMatchObject({ success: true });
    expect(await recordExportCompletion(completion("gone"))).toMatchObject({ success: true });

    expect(vault.all("SELECT datastore, datastore_guid, quality_score, metadata FROM event_export")).toEqual([
      {
        datastore: NOTES,
        datastore_guid: "notes",
        quality_score: 0.9,
        metadata: '{"datastoreName":"Notes","datasourceName":null,"targetFormat":"markdown"}',
      },
      expect.objectContaining({ datastore: null, datastore_guid: "gone" }),
    ]);
    expect(vault.all("SELECT DISTINCT type FROM event")).toEqual([{ type: 6 }]);
  });

  it("is recorded once an import has written, which nothing else waits for", async () => {
    const importer = new Database(vault.raw.name);
    importer.exec("BEGIN IMMEDIATE");
    setTimeout(() => importer.exec("COMMIT"), 100);
    expect(await recordExportCompletion(completion("notes"))).toMatchObject({ success: true });
    importer.close();
  });

  it("does not bring a missing vault's file into being", async () => {
    const dbPath = `${vault.raw.name}.gone`;
    expect(await recordExportCompletion({ ...completion("notes"), dbPath })).toEqual({
      success: false,
      error: expect.stringContaining("unable to open database file"),
    });
  });
});
