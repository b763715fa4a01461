import { randomUUID } from "node:crypto";
import { lstat, rm } from "node:fs/promises";
import { join } from "node:path";
import { Piscina } from "piscina";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { locateWorkerScript } from "../../../core/workers/locate-worker-script.ts";
import { listDatastoreFolders } from "../../../database/vault/kept-datastore-folders.ts";
import { listEventSequences } from "../../../features/import-v2/packages/event-folders.ts";
import { isCommittedEvent } from "../../../features/import-v2/packages/is-committed-event.ts";
import { hasNewestPackage } from "../../../features/import-v2/packages/newest-package.ts";
import type { VaultService } from "../../../filesystem/vaults/vault-service.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { readExistingManifest } from "../manifest/derive-vault-manifest.ts";
import { readSourceNotes } from "../manifest/source-notes.ts";
import { VAULT_DATA_ENTRIES } from "../vault-data-folder.ts";
import { findRehydratableDatastores, type RehydratableDatastore } from "./find-rehydratable-datastores.ts";
import { type DatastoreRecords, NewVaultDatabase } from "./new-vault-database.ts";
import {
  RehydrationCancelledError,
  type RehydrationError,
  type RehydrationResult,
} from "./rehydration-result.ts";
import { runRehydrateWorker } from "./run-rehydrate-worker.ts";

export interface RehydrationPlaces {
  readonly vaultsBasePath: string;
  readonly vaultsDataPath: string;
  readonly vaultService: Pick<VaultService, "getVault" | "claimVault">;
  readonly userId: string;
  /** Lets go of the vault's old database, and of what refers to its rows, before the new one takes its place. */
  readonly releaseOldDatabase?: (vaultId: string) => Promise<void>;
}

/** The last of them comes while the database is completed: then all datastores are loaded. */
export type RehydrationStage = "starting" | "loading" | "completed" | "finishing";

export type OnRehydrationProgress = (
  datastoreIndex: number,
  datastoreCount: number,
  datastoreGuid: string,
  stage: RehydrationStage,
  percent: number,
) => void;

const logger = OTelLoggerFactory.getLogger("kestrune.services.vault.rehydration");
const WORKER = locateWorkerScript("rehydrate-worker.ts");
const COMPLETION_WORKER = locateWorkerScript("vault-completion-worker.ts");

/**
 * Builds a vault's database anew from the event packages in its data folder. Whatever database the vault has stays in
 * use until the new one is complete, and is kept then. A run that fails, is cancelled or killed changes nothing.
 */
export async function rehydrateVault(
  places: RehydrationPlaces,
  vaultId: string,
  onProgress: OnRehydrationProgress = () => {},
  abortSignal: AbortSignal = new AbortController().signal,
): Promise<RehydrationResult> {
  const registered = await places.vaultService.getVault(vaultId);
  // The user may have moved it.
  const dataFolder = registered?.path ?? join(places.vaultsDataPath, vaultId);
  const run = new Rehydration(places, vaultId, dataFolder, onProgress, abortSignal);
  return run.run();
}

class Rehydration {
  readonly #places: RehydrationPlaces;
  readonly #vaultId: string;
  readonly #dataFolder: string;
  readonly #onProgress: OnRehydrationProgress;
  readonly #signal: AbortSignal;
  readonly #database: NewVaultDatabase;
  readonly #startedAt = performance.now();
  readonly #errors: RehydrationError[] = [];
  #succeeded = 0;
  #totalBlocks = 0;

  constructor(
    places: RehydrationPlaces,
    vaultId: string,
    dataFolder: string,
    onProgress: OnRehydrationProgress,
    signal: AbortSignal,
  ) {
    this.#places = places;
    this.#vaultId = vaultId;
    this.#dataFolder = dataFolder;
    this.#onProgress = onProgress;
    this.#signal = signal;
    this.#database = new NewVaultDatabase(join(places.vaultsBasePath, vaultId, `${vaultId}.db`));
  }

  async run(): Promise<RehydrationResult> {
    const vaultId = this.#vaultId;
    logger.info("Starting vault rehydration", { vaultId, dataFolder: this.#dataFolder });
    await requireFolder(this.#dataFolder);
    const manifest = await readExistingManifest(this.#dataFolder);
    const datastores = await findRehydratableDatastores(this.#dataFolder);
    if (datastores.length === 0) throw new Error("No datastores found in vault-data directory");
    const guids = datastores.map(({ guid }) => guid);
    logger.info("Found datastores for rehydration", { count: guids.length, guids });
    try {
      const result = await this.#build(datastores, manifest?.vaultName ?? vaultId);
      await this.#claim(manifest?.vaultName ?? vaultId);
      const { errors: _, ...counts } = result;
      logger.info("Rehydration complete", counts);
      return result;
    } catch (error) {
      await this.#database.discard();
      throw this.#signal.aborted ? new RehydrationCancelledError() : error;
    }
  }

  async #build(datastores: readonly RehydratableDatastore[], vaultName: string): Promise<RehydrationResult> {
    await this.#database.create();
    logger.info("Created vault database", { path: this.#database.path });
    const records = this.#database.addRecords(datastores, await readSourceNotes(this.#dataFolder));
    logger.info("Created datasource/datastore/event records", { count: records.length });
    for (const [index, datastore] of datastores.entries()) {
      this.#throwIfCancelled(index);
      await this.#loadDatastore(datastore, records[index]!, (stage, percent) =>
        this.#onProgress(index, datastores.length, datastore.guid, stage, percent),
      );
    }
    this.#throwIfCancelled(datastores.length);
    // An empty vault is no better than the one that is there.
    if (this.#succeeded === 0) throw new Error(this.#errors[0]!.error);
    this.#onProgress(datastores.length - 1, datastores.length, datastores.at(-1)!.guid, "finishing", 100);
    await this.#complete();
    const result = this.#summarize();
    this.#database.recordRehydration(result, vaultName);
    await this.#takePlace(new Set(datastores.map(({ guid }) => guid)));
    return result;
  }

  async #loadDatastore(
    datastore: RehydratableDatastore,
    records: DatastoreRecords,
    tell: (stage: RehydrationStage, percent: number) => void,
  ): Promise<void> {
    const { guid } = datastore;
    tell("starting", 0);
    try {
      const result = await this.#runWorker(datastore, records, (percent) => tell("loading", percent));
      if (!result.success) throw new Error(result.error?.message ?? "Unknown worker error");
      const isOlderOwed = !(await this.#isFromNewestEvent(datastore));
      this.#database.activate(records, result, { isOlderOwed, sequence: datastore.latestSequence });
      this.#totalBlocks += result.blockCount;
      this.#succeeded += 1;
      tell("completed", 100);
      logger.info("Datastore rehydrated", { guid, blockCount: result.blockCount });
    } catch (error) {
      if (this.#signal.aborted) throw error;
      this.#errors.push({ datastoreGuid: guid, error: messageOf(error) });
      logger.warn("Datastore rehydration failed", { guid, error: messageOf(error) });
    }
  }

  /** Otherwise the changes of the next package can't simply be counted from what the datastore holds now. */
  async #isFromNewestEvent({ guid, latestSequence }: RehydratableDatastore): Promise<boolean> {
    const datastoreDir = join(this.#dataFolder, VAULT_DATA_ENTRIES.datastores, guid);
    for (const sequence of await listEventSequences(datastoreDir)) {
      if (sequence > latestSequence && (await isCommittedEvent(datastoreDir, sequence))) return false;
    }
    return hasNewestPackage(datastoreDir, latestSequence);
  }

  async #runWorker(
    { guid, csvPath }: RehydratableDatastore,
    { datastoreId, datasourceId, datasourceName, eventId }: DatastoreRecords,
    onProgress: (percent: number) => void,
  ) {
    const tempDbPath = this.#database.temporaryPath(guid);
    const data = {
      ...{ importId: randomUUID(), vaultId: this.#vaultId, vaultPath: this.#dataFolder },
      ...{ datastoreId, datastoreGuid: guid, datasourceName, datasourceId, eventId, csvPath, tempDbPath },
    };
    try {
      return await runRehydrateWorker({
        ...{ entry: WORKER, data, userId: this.#places.userId, signal: this.#signal, onProgress },
        ...{ databasePath: this.#database.path, databaseFolder: this.#database.folder },
      });
    } finally {
      // The next datastore may use the same name.
      for (const ending of ["", "-wal", "-shm", "-journal"]) await rm(tempDbPath + ending, { force: true });
    }
  }

  /** One pass over all blocks makes the indexes faster than keeping them true from the first block on. */
  async #complete(): Promise<void> {
    const thread = new Piscina<string, void>({ minThreads: 0, maxThreads: 1 });
    try {
      await thread.run(this.#database.path, { filename: COMPLETION_WORKER, signal: this.#signal });
    } finally {
      await thread.destroy();
    }
  }

  async #takePlace(rebuilt: ReadonlySet<string>): Promise<void> {
    const folders = await listDatastoreFolders(this.#dataFolder);
    this.#database.keepFolders(folders.filter((name) => !rebuilt.has(name)));
    await this.#database.flush();
    this.#throwIfCancelled(rebuilt.size);
    await this.#places.releaseOldDatabase?.(this.#vaultId);
    const keptPath = this.#database.takePlace();
    if (keptPath) logger.info("The vault's old database is kept", { vaultId: this.#vaultId, keptPath });
  }

  /** A vault that is registered stays as its record says. */
  async #claim(vaultName: string): Promise<void> {
    const vaultId = this.#vaultId;
    try {
      await this.#places.vaultService.claimVault(vaultId, vaultName, this.#places.userId);
    } catch (error) {
      const details = { vaultId, error: messageOf(error) };
      logger.debug("Vault claim skipped (may already exist in actors.db)", details);
    }
  }

  #summarize(): RehydrationResult {
    return {
      vaultId: this.#vaultId,
      datastoresSucceeded: this.#succeeded,
      datastoresFailed: this.#errors.length,
      totalBlocks: this.#totalBlocks,
      durationMs: Math.round(performance.now() - this.#startedAt),
      errors: this.#errors,
    };
  }

  #throwIfCancelled(index: number): void {
    if (!this.#signal.aborted) return;
    logger.info("Rehydration cancelled", { vaultId: this.#vaultId, index });
    throw new RehydrationCancelledError();
  }
}

async function requireFolder(path: string): Promise<void> {
  const entry = await lstat(path);
  if (entry.isSymbolicLink()) throw new Error("Vault data path is a symlink");
  if (!entry.isDirectory()) throw new Error("Vault data path is not a directory");
}
