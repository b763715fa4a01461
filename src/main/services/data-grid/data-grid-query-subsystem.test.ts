import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import {
  BlockStackIpcChannel,
  DataGridEventType,
  DataGridIpcChannel,
  DataGridRendererChannel,
  DocumentIpcChannel,
} from "../../../../shared/channels/data-grid.ts";
import { DatastoreEventType } from "../../../../shared/channels/datastore.ts";
import { ImportV2EventType } from "../../../../shared/channels/import.ts";
import { type BusEvent, createBusEvent } from "../../core/event-bus/bus-event.ts";
import { tempFolder } from "../../database/testing/temp-infrastructure.ts";
import { addRow } from "../../database/vault/testing/temp-vault.ts";
import { ActionRegistry } from "../action-registry/action-registry.ts";
import { openTestVault } from "../testing/open-test-vault.ts";
import { startSubsystem } from "../testing/start-subsystem.ts";
import { DataGridQuerySubsystem } from "./data-grid-query-subsystem.ts";

const VAULT = "vault-1a";

async function startDataGrid() {
  const { contextService, dbInfra, user, vault } = await openTestVault(VAULT);
  const actions = new ActionRegistry();
  const clipboard = { writeText: vi.fn() };
  const dialogs = { save: vi.fn() };
  const started = await startSubsystem(
    (eventBus) => new DataGridQuerySubsystem(eventBus),
    { ActionRegistry: actions },
    { clipboard, dialogs },
  );
  const { eventBus, subsystem: dataGrid } = started;
  const told: BusEvent[] = [];
  eventBus.subscribe(DataGridEventType.CACHE_INVALIDATE, (event) => {
    if (event.metadata?.rendererChannel === DataGridRendererChannel.INVALIDATE) told.push(event);
  });
  const ask = (channel: string, request: object = {}) =>
    started.ask(channel, { database: VAULT, ...request });
  const vaultFolder = tempFolder();
  const connect = () => {
    user.updatePath("environment", "vaults", [{ ...user.vaults[0]!, path: vaultFolder }]);
    dataGrid.setContextService(contextService);
    dataGrid.setDbInfra(dbInfra);
  };
  const publish = (type: string, data: object, metadata?: BusEvent["metadata"]) =>
    eventBus.publish(createBusEvent({ type, category: "SYSTEM", severity: "info", data, metadata }));
  return {
    actions,
    ask,
    clipboard,
    connect,
    dataGrid,
    dialogs,
    infrastructure: dbInfra,
    publish,
    told,
    vault,
    vaultFolder,
  };
}

const LIST = { entity: "blocks", filters: [], sorts: [], pagination: { limit: 10 } };

it("lets the user's window at the user's vaults only", async () => {
  const { ask, connect } = await startDataGrid();
  expect(await ask(DataGridIpcChannel.GET_DATABASES)).toEqual({ databases: [] });
  await expect(ask(DataGridIpcChannel.QUERY, LIST)).rejects.toThrow("Context service not initialized");
  connect();
  expect(await ask(DataGridIpcChannel.GET_DATABASES)).toEqual({
    databases: [{ id: VAULT, name: VAULT, type: "vault" }],
  });
  const empty = { data: [], totalCount: 0, hasMore: false, queryOffset: 0 };
  expect(await ask(DataGridIpcChannel.QUERY, LIST)).toEqual(empty);
  const refusal = "Access denied to vault: 2b";
  const foreign = { ...LIST, database: "vault-2b", rootId: "1", blockId: "1" };
  await expect(ask(DataGridIpcChannel.QUERY, foreign)).rejects.toThrow(refusal);
  await expect(ask(DocumentIpcChannel.GET_DOCUMENT, foreign)).rejects.toThrow(refusal);
  const position = { ...foreign, entity: "datastores" };
  await expect(ask(DataGridIpcChannel.FIND_POSITION, position)).rejects.toThrow(refusal);
  expect(await ask(DataGridIpcChannel.FIND_POSITION, { ...position, database: VAULT })).toEqual({
    offset: -1,
    found: false,
  });
});

it("answers the window and the actions alike", async () => {
  const { actions, ask, connect, vault } = await startDataGrid();
  connect();
  const datasource = addRow(vault, "datasource", { name: "mail" });
  addRow(vault, "datastore", { name: "Letters", datasource, status: "active" });
  const request = { ...LIST, entity: "datastores" };
  const page = await ask(DataGridIpcChannel.QUERY, request);
  expect(page).toMatchObject({ data: [{ name: "Letters", createdTime: expect.any(Date) }], totalCount: 1 });
  const byIds = { ids: ["unknown"], pagination: { offset: 3 } };
  expect(await ask(BlockStackIpcChannel.GET_BLOCKS_BY_IDS, byIds)).toMatchObject({
    data: [],
    queryOffset: 3,
    missingIds: ["unknown"],
  });
  const result = await actions.get("datagrid.query")?.execute({ database: VAULT, ...request }, {} as never);
  expect(result).toEqual(page);
});

it("answers while somebody writes, and lets go of a database that closes", async () => {
  const { ask, connect, infrastructure, vault } = await startDataGrid();
  connect();
  vault.run("BEGIN IMMEDIATE");
  addRow(vault, "datasource", { name: "mail" });
  const request = { ...LIST, entity: "datasources" };
  expect(await ask(DataGridIpcChannel.QUERY, request)).toMatchObject({ totalCount: 0 });
  vault.run("COMMIT");
  expect(await ask(DataGridIpcChannel.QUERY, request)).toMatchObject({ totalCount: 1 });
  const name = `${VAULT}.db`;
  await infrastructure.connectionManager.closeConnection(name);
  // Otherwise the log of the last changes would still lie beside the file.
  const header = readFileSync(infrastructure.connectionManager.getDatabasePath(name));
  expect([header[18], header[19]]).toEqual([1, 1]);
});

it("tells the window once what is out of date", async () => {
  const { dataGrid, publish, told } = await startDataGrid();
  const operations = { database: "eventstore", entities: ["eventstore-operations"], operation: "update" };
  publish(DataGridEventType.CACHE_INVALIDATE, operations);
  publish(ImportV2EventType.OPERATION_COMPLETED, { vaultId: VAULT });
  publish(DatastoreEventType.DELETE_COMPLETED, { datastoreId: 1 }, { vaultId: VAULT });
  dataGrid.publishInvalidation("1a", ["collections"], [5], "update");
  dataGrid.publishInvalidation("system", ["users"], undefined, "update");
  const contents = expect.arrayContaining(["blocks", "datastores"]);
  expect(told.map(({ data }) => data)).toEqual([
    operations,
    { database: VAULT, entities: contents, operation: "update", timestamp: expect.any(Number) },
    { database: VAULT, entities: contents, operation: "delete", timestamp: expect.any(Number) },
    {
      database: VAULT,
      entities: ["collections"],
      ids: [5],
      operation: "update",
      timestamp: expect.any(Number),
    },
    { database: "system", entities: ["users"], operation: "update", timestamp: expect.any(Number) },
  ]);
});

it("copies and saves all blocks of a document", async () => {
  const { ask, clipboard, connect, dialogs, vault } = await startDataGrid();
  connect();
  const datasource = addRow(vault, "datasource", {});
  const datastore = addRow(vault, "datastore", { datasource });
  const add = (content: string, container: number | null, sequence: number) =>
    addRow(vault, "block", {
      content,
      container,
      sequence,
      datastore,
      root_id: container,
      annotations_text: "",
    });
  const root = add('A: "letter"', null, 0);
  vault.transaction(() => {
    for (let line = 0; line < 1100; line++) add(`Line ${line}`, root, 1100 - line);
  });
  const marks = JSON.stringify([{ type: "strong", range: "[0..4)", attributes: {} }]);
  vault.run(
    "UPDATE block SET annotations_blocks = '[]', annotations_marks = ? WHERE content = 'Line 1099'",
    marks,
  );
  const document = { rootId: String(root), datastoreId: 1, format: "json", action: "copy" };
  expect(await ask(DocumentIpcChannel.EXPORT, document)).toEqual({ success: true, blockCount: 1101 });
  const text: string = clipboard.writeText.mock.lastCall?.[0];
  const blocks = JSON.parse(text);
  expect(text).toBe(JSON.stringify(blocks, null, 2));
  expect(Object.keys(blocks[0])).toEqual([
    "_id",
    "source_uid",
    "content",
    "container",
    "sequence",
    "depth",
    "annotations_text",
    "annotations_blocks",
    "annotations_marks",
    "metadata",
  ]);
  expect(blocks).toHaveLength(1101);
  expect(blocks.at(-1)).toMatchObject({ content: "Line 0", depth: 1 });

  const filePath = join(tempFolder(), "letter.csv");
  dialogs.save.mockResolvedValueOnce({ canceled: false, filePath });
  const file = { ...document, format: "csv", action: "save" };
  expect(await ask(DocumentIpcChannel.EXPORT, file)).toEqual({ success: true, filePath, blockCount: 1101 });
  expect(dialogs.save).toHaveBeenLastCalledWith(expect.objectContaining({ defaultPath: "A letter.csv" }));
  const lines = readFileSync(filePath, "utf8").split("\n");
  expect(lines).toHaveLength(1103);
  expect(lines[1]).toContain('"A: ""letter"""');

  const { format, ...plain } = document;
  await ask(DocumentIpcChannel.EXPORT, plain);
  expect(clipboard.writeText.mock.lastCall?.[0]).toMatch(
    /^# A: "letter"\n\n\*\*Line\*\* 1099\n\n(?:Line \d+\n\n){1098}Line 0\n$/,
  );

  dialogs.save.mockResolvedValueOnce({ canceled: true });
  expect(await ask(DocumentIpcChannel.EXPORT, { ...file, documentTitle: "../x" })).toMatchObject({
    cancelled: true,
  });
  expect(dialogs.save).toHaveBeenLastCalledWith(expect.objectContaining({ defaultPath: "x.csv" }));
  expect(await ask(DocumentIpcChannel.EXPORT, { ...file, rootId: "none" })).toEqual({
    success: false,
    blockCount: 0,
  });
  expect(dialogs.save).toHaveBeenCalledTimes(2);
});

it("saves a document as the export writes it, with its pictures beside it", async () => {
  const { ask, connect, dialogs, vault, vaultFolder } = await startDataGrid();
  connect();
  const datasource = addRow(vault, "datasource", { name: "markdown" });
  const datastore = addRow(vault, "datastore", { guid: "guid-of-notes", datasource });
  const [found, lost] = ["ab", "cd"].map((byte) => `${byte.repeat(32)}.png`);
  const entities = [found, lost].map((name, index) => ({
    entity_properties: {
      asset_uri: `../${index}.png`,
      filename: `${index}.png`,
      resource_uri: `res://${name}`,
    },
  }));
  const note = addRow(vault, "block", {
    source_uid: "trips/Kyoto.md",
    content: "![](../0.png) ![](../1.png)",
    container: null,
    datastore,
    metadata: JSON.stringify({ component_entities: entities }),
  });
  const stored = join(vaultFolder, "datastores/guid-of-notes/events/1/resources");
  mkdirSync(stored, { recursive: true });
  writeFileSync(join(stored, found!), "pixels");
  const folder = tempFolder();
  const filePath = join(folder, "note.md");
  writeFileSync(filePath, "an earlier one");
  mkdirSync(join(folder, "resources"));
  writeFileSync(join(folder, "resources/0.png"), "of another document");
  dialogs.save.mockResolvedValue({ canceled: false, filePath });
  const request = { rootId: String(note), datastoreId: datastore, action: "save" };
  expect(await ask(DocumentIpcChannel.EXPORT, request)).toMatchObject({ success: true, missingFiles: 1 });
  expect(readFileSync(filePath, "utf8")).toBe("![](resources/0-2.png) ![](resources/1.png)\n");
  expect(readFileSync(join(folder, "resources/0-2.png"), "utf8")).toBe("pixels");
  expect(readFileSync(join(folder, "resources/0.png"), "utf8")).toBe("of another document");
  expect(readdirSync(folder).sort()).toEqual(["note.md", "resources"]);

  const chat = ["chat", "container", "conversation"];
  const turn = ["chat", "turn", "message", "user"];
  const add = (content: string, container: number | null, shape: string[] | undefined) =>
    addRow(vault, "block", {
      content,
      annotations_text: "",
      container,
      datastore: chats,
      metadata: JSON.stringify({ shape }),
    });
  const chats = addRow(vault, "datastore", {
    guid: "guid-of-chats",
    datasource: addRow(vault, "datasource", { name: "chatgpt" }),
  });
  const conversation = add("Trip", null, chat);
  add("Where to?", add("Where…", conversation, turn), undefined);
  await ask(DocumentIpcChannel.EXPORT, { ...request, rootId: String(conversation) });
  expect(readFileSync(filePath, "utf8")).toBe("# Trip\n\n## User\n\nWhere to?\n");
});
