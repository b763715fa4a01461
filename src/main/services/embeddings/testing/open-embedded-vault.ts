/*
 * Sets up a vault in temporary folders and returns the actions a test performs on it, such as
 * choosing a model, importing, rewinding or rebuilding, along with ways to read the resulting jobs
 * and vectors. Most actions change stored state first and then publish the event that tells the
 * application about it. The actions share one database client and the id of the imported
 * datastore, which the first import sets and which including and rewinding need. Starting the
 * application is left to the caller. Clean-up is registered with the running test, so a vault can
 * be opened only inside one.
 */
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { onTestFinished, vi } from "vitest";
import { DatastoreEventType } from "../../../../../shared/channels/datastore.ts";
import { EmbeddingEventType } from "../../../../../shared/channels/embeddings.ts";
import { ImportV2EventType } from "../../../../../shared/channels/import.ts";
import { SecretEventType } from "../../../../../shared/channels/secrets.ts";
import { VaultEventType } from "../../../../../shared/channels/vault.ts";
import type { ImportCompleted } from "../../../../../shared/imports/import-events.ts";
import type { FeatureFlags } from "../../../../../shared/settings/feature-flags.ts";
import { createBusEvent } from "../../../core/event-bus/bus-event.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { DatabaseAPI } from "../../../database/database-api.ts";
import { initializeActorsDatabase } from "../../../database/initialize-actors-database.ts";
import { addRow } from "../../../database/testing/add-row.ts";
import { addUser } from "../../../database/testing/temp-actors-database.ts";
import { appContext } from "../../../database/testing/test-contexts.ts";
import { initializeVaultDatabase } from "../../../database/vault/initialize-vault-database.ts";
import type { UserVault } from "../../../database/vault/open-user-vault.ts";
import { vaultDatabaseNames } from "../../../database/vault-names.ts";
import { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { importInThread } from "../../../features/import-v2/pipeline/testing/import-worker-run.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { AugmentationJobRegistry } from "../../augmentation/jobs/augmentation-job-registry.ts";
import { PackageWorker } from "../../datastore/packages/package-worker.ts";
import { DatastoreRewinds, type DatastoreRewindsServices } from "../../datastore/rewind/datastore-rewinds.ts";
import { RewindCoordinator } from "../../datastore/rewind/rewind-coordinator.ts";
import { RewindThreads } from "../../datastore/rewind/rewind-threads.ts";
import { getFlagCache } from "../../settings/flag-cache.ts";
import { dropVaultVectorCollections } from "../../vault/deletion/drop-vault-vector-collections.ts";
import { rehydrateVault } from "../../vault/rehydration/rehydrate-vault.ts";
import { LanceDBProvider } from "../../vectors/lancedb/lance-db-provider.ts";
import { resolveLanceDbRootPath } from "../../vectors/resolve-lance-db-root-path.ts";
import type { VectorProviderSelection } from "../../vectors/vector-provider-selection.ts";
import { includeDatastore } from "../operation/include-datastore.ts";
import { LeftOutDatastores } from "../operation/left-out-datastores.ts";
import { readEmbeddingCoverage } from "../operation/read-embedding-coverage.ts";
import { EmbeddingApplication, USER_ID } from "./embedding-application.ts";
import { sentTexts } from "./embedding-services.ts";

export const OPENAI_MODEL = "openai:text-embedding-3-small";

const VAULT_ID = "vault-7b0c5a52-3d0e-4f4c-9f0a-2f6f8f1f3c11";
const logger = OTelLoggerFactory.getLogger("kestrune.test.embedded-vault");
/**
 * A query vector of 768 numbers for readVectors, which wants the rows and not their ranking. The
 * collection must have the same number of dimensions.
 */
const ANY_DIRECTION = [1, ...Array<number>(767).fill(0)];

/** A user's vault, into which notes are imported as the application does it, and all that embeds them. */
export async function openEmbeddedVault(kind?: VectorProviderSelection["kind"]) {
  // With more, tests that run side by side would slow each other down.
  vi.stubEnv("LOCAL_LLAMA_THREADS", "1");
  const folder = tempFolder();
  const dataPath = tempFolder();
  const application = new EmbeddingApplication(folder, VAULT_ID, dataPath, kind);
  // Registered before the rest of the setup, so the application is stopped even when a later step
  // throws. Vitest runs these hooks in reverse order, hence the client below closes first.
  onTestFinished(() => application.stop());
  const { connectionManager } = application.database;
  const names = vaultDatabaseNames(VAULT_ID);
  const dbPath = connectionManager.getDatabasePath(names.blocks);
  // Not recursive, so this throws if the folder is already there or its parent is missing.
  mkdirSync(dirname(dbPath));
  const api = new DatabaseAPI(appContext(), application.database);
  await initializeActorsDatabase(api);
  addUser(api, USER_ID, true);
  await initializeVaultDatabase(api, VAULT_ID);
  // A connection of its own to the same file, through which the tests change and read rows
  // directly. It opens only after the vault's database has been initialized.
  const client = new WorkerDbClient({ dbPath });
  await client.connect();
  onTestFinished(() => client.close());

  // The actions don't wait for what this returns. Work that an event sets off is awaited with
  // waitForJobs.
  const publish = (type: string, data: object = {}) =>
    application.eventBus.publish(createBusEvent({ type, category: "SYSTEM", severity: "info", data }));
  const jobs = new AugmentationJobRegistry(() => connectionManager.getConnection(names.blocks));
  const source = join(dataPath, "notes");
  mkdirSync(source);
  const leftOut = new LeftOutDatastores({
    getSettingsStorage: () => application.settings,
    getUserId: () => USER_ID,
  });
  // Undefined until the first import. Its presence is what turns the next import into an update,
  // and a rebuild leaves it as it is.
  let datastoreId: string | undefined;

  return {
    application,
    folder,
    dataPath,
    vaultId: VAULT_ID,
    /** What the user switches on, and which service or model they choose. */
    async choose(flags: FeatureFlags, preferences: Readonly<Record<string, unknown>> = {}): Promise<void> {
      const settings = { featureFlags: flags, preferences };
      const { settings: storage } = application;
      // Storage and cache both change before the event goes out, so a listener that reads either
      // one finds the new choice.
      await storage.updateUserSettings(USER_ID, settings, { bypassReservedKeyCheck: true });
      getFlagCache().update(USER_ID, flags);
      publish(EmbeddingEventType.MODEL_CHOSEN);
    },
    enterKey(key: string, service = "openai"): void {
      // There is one key for all services; the service only goes into the event. The key is
      // replaced first, so that whoever hears of it already retrieves the new one.
      application.key = key;
      publish(SecretEventType.STORED, { service });
    },
    setAiAccess(access: "allowed" | "denied"): void {
      // Without a condition, this changes every datastore in the vault, including those from
      // addEmbeddedSources.
      client.db.run("UPDATE datastore SET ai_access = ?", access);
      publish(DatastoreEventType.AI_ACCESS_UPDATED, { vaultId: VAULT_ID });
    },
    /** Has the notes embedded, or left out. */
    async include(isIncluded: boolean): Promise<void> {
      // Needs an earlier importNotes, which sets the id. The change is announced with the same
      // event as a newly chosen model.
      const inclusion = { vaultId: VAULT_ID, datastoreGuid: datastoreId!, isIncluded };
      await includeDatastore(inclusion, leftOut, connectionManager);
      publish(EmbeddingEventType.MODEL_CHOSEN);
    },
    readCoverage: () => readEmbeddingCoverage(VAULT_ID, application.coverageParts),
    /** Imports a folder of notes, or brings it up to date. A note without a text goes. */
    async importNotes(
      notes: Readonly<Record<string, string | null>>,
      beforeNotice?: () => Promise<void>,
    ): Promise<void> {
      for (const [name, text] of Object.entries(notes)) {
        // A name may contain folders: "trips/rome" becomes notes/trips/rome.md, and the missing
        // folder is made. Notes that aren't named keep their files from earlier calls.
        const path = join(source, `${name}.md`);
        mkdirSync(dirname(path), { recursive: true });
        // Throws for a note that was never written, since rmSync isn't told to ignore missing
        // files.
        if (text === null) rmSync(path);
        else writeFileSync(path, text);
      }
      // Has to be read before the import sets the id; afterwards, even a first import would look
      // like an update.
      const isUpdate = datastoreId !== undefined;
      const vault = { id: VAULT_ID, client, folder: dataPath, dbPath };
      const result = await importInThread(vault, "markdown", source, datastoreId);
      datastoreId = result.datastoreGuid!;
      // The import's id is the file name of its temporary database without the ending, so
      // "abc.sqlite" gives "abc".
      const importId = basename(result.tempDbPath, ".sqlite");
      // From here until after the completion event, the bound import subsystem lists this import
      // as unfinished. beforeNotice runs in between, when the import has run but nothing has been
      // announced. If it throws, the import stays listed and no event follows.
      application.unfinishedImports = [importId];
      await beforeNotice?.();
      const completion: ImportCompleted = {
        importId,
        vaultId: VAULT_ID,
        datastoreId,
        datastoreGuid: datastoreId,
        isUpdate,
        datastoreName: "Notes",
        datasourceName: "markdown",
        statistics: result.statistics,
        tempDbPath: result.tempDbPath,
        durationMs: 1,
        timestamp: Date.now(),
        correlation: { triggeredBy: "user" },
      };
      const { OPERATION_COMPLETED, UPDATE_OPERATION_COMPLETED } = ImportV2EventType;
      publish(isUpdate ? UPDATE_OPERATION_COMPLETED : OPERATION_COMPLETED, completion);
      application.unfinishedImports = [];
    },
    /** Of one block each, which an earlier process has embedded. Where their vectors are is up to the caller. */
    addEmbeddedSources(...guids: readonly string[]): void {
      const config_json = JSON.stringify({ modelKey: OPENAI_MODEL, isWhole: true });
      addRow(client.db, "datasource", { _id: 1 });
      // Ids count from 1 at each call. With the guids "a" and "b", datastore 1 holds block 1 with
      // the uid "a", and datastore 2 holds block 2 with the uid "b". The job takes the guid as its
      // id too.
      for (const [index, guid] of guids.entries()) {
        const datastore = index + 1;
        addRow(client.db, "datastore", { _id: datastore, guid, datasource: 1, status: "active" });
        addRow(client.db, "block", { _id: datastore, source_uid: guid, datastore, id_path: "[]" });
        addRow(client.db, "augmentation_jobs", {
          job_id: guid,
          datastore_guid: guid,
          vault_id: VAULT_ID,
          config_json,
          augmentation_type: "embedding",
          status: "completed",
          source_type: "manual",
        });
      }
    },
    /** Takes the notes back to the state after an earlier import. Without notice, as when the application ends then. */
    async rewind(targetSequence: number, isNoticed = true): Promise<void> {
      // Serves this one rewind and is shut down before the outcome is checked, so a refused rewind
      // doesn't leave it running.
      const threads = new PackageWorker();
      const services = { logger, dbInfra: application.database, vectorInfra: application.vectorInfra };
      const coordinator = new RewindCoordinator({
        logger,
        threads: new RewindThreads(services as unknown as DatastoreRewindsServices, threads),
      });
      const target = { datastoreGuid: datastoreId!, targetSequence };
      const place = { id: VAULT_ID, path: dataPath, databasePath: dbPath } as UserVault;
      const outcome = await coordinator.rewind(place, target);
      await threads.shutdown();
      if (outcome.status !== "completed") throw new Error(`The notes stay as they are: ${outcome.status}`);
      // The rows are rewound by now, but neither the event nor the new augmentation has happened,
      // which is the state an application ending here would leave.
      if (!isNoticed) return;
      publish(DatastoreEventType.REWIND_COMPLETED);
      const rewinds = new DatastoreRewinds(services as unknown as DatastoreRewindsServices);
      await rewinds.triggerRewindReaugmentation(VAULT_ID, datastoreId!, outcome);
    },
    /** Builds the vault's database anew from its data folder. */
    async rebuild(): Promise<void> {
      const registered = { id: VAULT_ID, path: dataPath, name: "Mine" };
      // The file is about to be replaced, so both ways into it are closed: this client here, and
      // the manager's connection through closeOldDatabase. The same client object connects again
      // afterwards, which keeps the other actions working.
      await client.close();
      await rehydrateVault(
        {
          vaultsBasePath: folder,
          vaultsDataPath: folder,
          userId: USER_ID,
          vaultService: { getVault: async () => registered, claimVault: async () => registered },
          closeOldDatabase: () => connectionManager.closeConnection(names.blocks),
          forgetOldRows: async () => {
            // The vectors live outside the vault's database, so building that anew wouldn't remove
            // those of the old rows.
            await dropVaultVectorCollections(VAULT_ID, application.coverageParts, logger);
          },
        },
        VAULT_ID,
      );
      await client.connect();
      // Published only once the client is connected again, so that a test can read rows as soon as
      // the event has an effect.
      publish(VaultEventType.REHYDRATION_COMPLETED);
    },
    /** The oldest first. */
    listJobs: () => jobs.listJobs(VAULT_ID).toReversed(),
    // Compares the whole list, oldest job first. waitForJobs("completed", "pending") ends only
    // when there are exactly two jobs in that order, and a call without arguments waits until
    // there are none.
    async waitForJobs(...statuses: readonly string[]): Promise<void> {
      const list = () => jobs.listJobs(VAULT_ID).map(({ status }) => status);
      await vi.waitFor(
        () => {
          // Throwing makes waitFor try again every 50 ms. After 25 seconds the last error comes
          // through and names the statuses found.
          const found = list().toReversed().join(", ");
          if (found !== statuses.join(", ")) throw new Error(`Jobs: ${found}`);
        },
        { timeout: 25_000, interval: 50 },
      );
    },
    /** Of the blocks that say something. */
    blocks(): string[] {
      // A row with NULL in both columns is left out, because a comparison with NULL isn't true.
      // SQLite's trim takes away only spaces, so a block holding just a line break still counts.
      const rows = client.db.all<{ uid: string }>(
        `SELECT source_uid AS uid FROM block
          WHERE trim(content) <> '' OR trim(annotations_text) <> '' ORDER BY source_uid`,
      );
      return rows.map(({ uid }) => uid);
    },
    /** What the vector store has, with the texts that were sent for it. Fails when a block has two. */
    async readVectors(): Promise<{
      readonly blocks: string[];
      readonly text: string;
      readonly model?: string;
    }> {
      // Opens the store separately from the application's own provider, and disconnects it even
      // when the query fails.
      const store = new LanceDBProvider({ rootPath: resolveLanceDbRootPath(connectionManager, VAULT_ID) });
      await store.connect();
      try {
        const name = application.vectorInfra.collectionManager.resolve(VAULT_ID, "blocks");
        const collection = await store.getCollection(name);
        // Before anything has been embedded there may be no collection; the result is then empty
        // and names no model.
        if (!collection) return { blocks: [], text: "" };
        // The limit caps what a test can see: rows beyond 10,000 would be missing without an
        // error.
        const query = { vaultId: VAULT_ID, embedding: ANY_DIRECTION, nResults: 10_000 };
        const rows = await store.query(name, query);
        // The document field holds a hash, which sentTexts resolves; one that no request carried
        // becomes an empty line. The block ids are sorted but the texts keep the query's order, so
        // the two can't be matched by position.
        return {
          blocks: rows.map(({ metadata }) => metadata.blockId).sort(),
          text: rows.map(({ document = "" }) => sentTexts.get(document)).join("\n"),
          model: collection.metadata.embeddingModel,
        };
      } finally {
        await store.disconnect();
      }
    },
  };
}
