/*
 * Runs ReconcilerAccess against a temporary SQLite vault and a temporary file system, to pin down
 * which datastore folders may be removed. The tests combine rows, delete events and files on disk,
 * then ask which folders have no datastore and which of those may go. Where the database is new,
 * damaged or missing, they expect an empty answer or an error, never a list that is too short. The
 * last test follows a stuck deletion to the message for the user.
 */
import { closeSync, existsSync, openSync, writeSync } from "node:fs";
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { DIContainer } from "../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { DatabaseInfrastructure } from "../../../database/database-infrastructure.ts";
import { tempInfrastructure } from "../../../database/testing/temp-infrastructure.ts";
import { userContext } from "../../../database/testing/test-contexts.ts";
import { keepDatastoreFolders } from "../../../database/vault/kept-datastore-folders.ts";
import { noteDamage } from "../../../database/vault/known-damage.ts";
import { createVaultTables } from "../../../database/vault/schema/create-vault-schema.ts";
import { EVENT_TYPE_IDS } from "../../../database/vault/schema/event-tables.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { tempFileSystem } from "../../../filesystem/api/testing/temp-file-system.ts";
import type { DatastoreServices } from "../datastore-services.ts";
import { writeDeletionRetryCount } from "../deletion/deletion-state.ts";
import { ReconcilerAccess } from "./reconciler-access.ts";

const VAULT = "vault-1a";
/**
 * With this file a folder counts as holding a committed event, so it may be the only copy of
 * something.
 */
const PACKAGE = "events/3/metadata.json";
/**
 * A resource without the event's metadata: what an import leaves behind that broke off.
 */
const UNFINISHED = "events/1/resources/a.png";

let dbInfra: DatabaseInfrastructure;
let vault: QueryConnection;
let access: ReconcilerAccess;
/**
 * Shared by the tests of this file. The last one expects exactly one call, so a further test that
 * causes a warning has to clear the mock.
 */
const toasts = { warning: vi.fn() };

beforeEach(() => {
  dbInfra = tempInfrastructure({}, VAULT);
  vault = dbInfra.connectionManager.getConnection(`${VAULT}.db`);
  createVaultTables(vault);
  access = accessTo(dbInfra);
});

/**
 * The cast hides that just these three services exist. If ReconcilerAccess comes to need another
 * one, it is undefined here and the compiler says nothing.
 */
function accessTo(infrastructure: DatabaseInfrastructure): ReconcilerAccess {
  const services = {
    logger: OTelLoggerFactory.getLogger("test"),
    dbInfra: infrastructure,
    contextService: { getActiveUserContext: async () => userContext(VAULT) },
  } as unknown as DatastoreServices;
  return new ReconcilerAccess(services, toasts);
}

/** Makes folders of datastores, each with this file. */
function addFolders(folders: Readonly<Record<string, string>>): void {
  // With PACKAGE, "photos" becomes vault-1a/datastores/photos/events/3/metadata.json.
  const files = Object.entries(folders).map(([name, path]) => [`${VAULT}/datastores/${name}/${path}`, "{}"]);
  const { infrastructure } = tempFileSystem(Object.fromEntries(files));
  const container = DIContainer.getInstance();
  // ReconcilerAccess looks up the file system in the container, not among its services. The
  // container is shared by the whole process, hence the reset after the test.
  container.bind(ServiceTokens.FileSystemInfra, infrastructure as never, { type: "singleton" });
  onTestFinished(() => container.reset());
}

/**
 * A datastore refers to a datasource, so that row is added first. The given values come last and
 * can replace the defaults, such as the status. Returns the id of the datastore.
 */
function addDatastore(guid: string, values: object = {}): number {
  const datasource = addRow(vault, "datasource", {});
  return addRow(vault, "datastore", { guid, status: "active", datasource, ...values });
}

describe("the folders that may go", () => {
  it("are those that were deleted, or whose first import never ended", async () => {
    addFolders({
      photos: PACKAGE,
      deleted: PACKAGE,
      unfinished: UNFINISHED,
      foreign: PACKAGE,
      kept: PACKAGE,
    });
    addDatastore("photos");
    // Both get a delete event but no row in the datastore table, as after a deletion that has
    // ended.
    for (const datastore_guid of ["deleted", "kept"]) {
      addRow(vault, "event_delete", {
        datastore_guid,
        event_id: addRow(vault, "event", { type: EVENT_TYPE_IDS.delete }),
      });
    }
    // The one thing that sets "kept" apart from "deleted".
    keepDatastoreFolders(vault, ["kept"]);

    const live = await access.readLiveDatastoreGuids(VAULT);
    const folders = (await access.listDatastoreDirEntries(VAULT)).map(({ name }) => name);
    const orphans = folders.filter((name) => !live.has(name));
    // Only "photos" has a row, so the other four are orphans. Of these, "foreign" stays because it
    // holds a committed event that this vault has no trace of, and "kept" because it is listed.
    expect(orphans.sort()).toEqual(["deleted", "foreign", "kept", "unfinished"]);
    expect((await access.withoutOnlyCopies(VAULT, orphans)).sort()).toEqual(["deleted", "unfinished"]);

    expect(await access.deleteOrphanDatastoreDir(VAULT, "deleted")).toBe(true);
    expect(await access.listDatastoreDirEntries(VAULT)).toHaveLength(4);
  });

  it("are none for a new database: it can't tell what there was before", async () => {
    addFolders({ photos: PACKAGE, unfinished: UNFINISHED });
    // Even the unfinished folder stays, although it holds no committed event: without traces the
    // database is no witness at all.
    expect(await access.withoutOnlyCopies(VAULT, ["photos", "unfinished"])).toEqual([]);
    expect(await access.onlyFormerDatastores(VAULT, ["photos"])).toEqual([]);
  });

  it("are unknown for a damaged or missing database, which doesn't come into being", async () => {
    noteDamage(dbInfra.connectionManager.getDatabasePath(`${VAULT}.db`));
    await expect(access.readLiveDatastoreGuids(VAULT)).rejects.toThrow("damaged");

    // No database file was created for this one. If asking made an empty one, every folder would
    // look like an orphan.
    const missing = tempInfrastructure({}, VAULT);
    await expect(accessTo(missing).readLiveDatastoreGuids(VAULT)).rejects.toThrow("can't be found");
    expect(existsSync(missing.connectionManager.getDatabasePath(`${VAULT}.db`))).toBe(false);
  });
});

it("notices that a part of the list of datastores is lost", async () => {
  // So many rows spread the index of the guids over several pages, so that spoiling one leaf loses
  // a part and not everything. A single transaction spares a commit for each row.
  vault.transaction(() => {
    for (let index = 0; index < 2000; index += 1) addDatastore(`datastore-${index}`);
  });
  // The automatic index is the one SQLite makes for the unique guid. It can answer a query for
  // guids by itself, without reading the table.
  const { page, size } = vault.get<{ page: number; size: number }>(
    `SELECT pageno AS page, pgsize AS size FROM dbstat
     WHERE name = 'sqlite_autoindex_datastore_1' AND pagetype = 'leaf' LIMIT 1`,
  )!;
  const path = dbInfra.connectionManager.getDatabasePath(`${VAULT}.db`);
  // Closed before the file is changed, as an open connection could go on using the page from its
  // cache.
  await dbInfra.connectionManager.closeConnection(`${VAULT}.db`);
  // The page of the index says that it holds one entry: whoever reads on finds too little, and no fault.
  const file = openSync(path, "r+");
  // The number of entries is a two-byte, big-endian value at offset 3 of the page header. Pages
  // count from 1: with a size of 4096, page 5 starts at 16,384 and the number is written at
  // 16,387.
  writeSync(file, Buffer.from([0, 1]), 0, 2, (page - 1) * size + 3);
  closeSync(file);

  const reopened = dbInfra.connectionManager.getConnection(`${VAULT}.db`);
  // Shows that the damage is silent: a plain query gives fewer rows and no error. ReconcilerAccess
  // has to notice it by other means.
  expect(reopened.all("SELECT guid FROM datastore").length).toBeLessThan(2000);
  await expect(access.readLiveDatastoreGuids(VAULT)).rejects.toThrow("damaged");
});

it("tells the user of deletions that are no longer resumed by themselves", async () => {
  const id = addDatastore("mail", { name: "Mail", status: "deleting" });
  expect(await access.scanCappedInterruptedDeletes(VAULT)).toEqual([]);
  // Before this the deletion has no failed tries on record and isn't reported; 100 is past the
  // limit.
  writeDeletionRetryCount(vault, id, 100);
  access.surfaceCappedDeletes(VAULT, await access.scanCappedInterruptedDeletes(VAULT));
  expect(toasts.warning).toHaveBeenCalledExactlyOnceWith(expect.stringContaining("“Mail”"));
});
