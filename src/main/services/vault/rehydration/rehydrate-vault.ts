/*
 * Replaces a vault's database with one rebuilt from its data folder. A run makes a plan, creates
 * the new database and loads the packaged datastores one after another through a worker. Only then
 * does it close the old database, take over what that one still holds and let the new file take
 * its place. The database steps go through one shared thread, while counts, errors and makeshift
 * results gather in the run's object and end up in its answer. A datastore that fails to load is
 * noted and the next one follows; an error elsewhere discards the new database.
 */
import { randomUUID } from "node:crypto";
import { lstat, rm } from "node:fs/promises";
import { join } from "node:path";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { locateWorkerScript } from "../../../core/workers/locate-worker-script.ts";
import { listDatastoreFolders } from "../../../database/vault/kept-datastore-folders.ts";
import { setAsideMigrationBackups } from "../../../database/vault/migration-backup-files.ts";
import { vaultDatabaseName } from "../../../database/vault-names.ts";
import { eventDataDir } from "../../../features/import-v2/packages/event-folders.ts";
import { hasNewestPackage } from "../../../features/import-v2/packages/newest-package.ts";
import type { RehydrateResult } from "../../../features/import-v2/pipeline/rehydration/rehydrate-task.ts";
import { SOURCE_MANIFEST_FILENAME } from "../../../features/import-v2/shared/source-archive-files.ts";
import { requireVaultFolder } from "../../../filesystem/guards/require-vault-folder.ts";
import { buildVaultUri } from "../../../filesystem/paths/path-parser.ts";
import type { VaultService } from "../../../filesystem/vaults/vault-service.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { pathExists } from "../../../libs/path-exists.ts";
import { findImportBehind } from "../../fidelity/pipeline/find-import-behind.ts";
import { readExistingManifest } from "../manifest/derive-vault-manifest.ts";
import { VAULT_DATA_ENTRIES } from "../vault-data-folder.ts";
import type { ChosenPackage } from "./choose-package.ts";
import type { RehydratableDatastore } from "./find-rehydratable-datastores.ts";
import { type ImportedFile, listImportedFiles } from "./imported-files.ts";
import { NewVaultDatabase } from "./new-vault-database.ts";
import type { DatastoreOrigin, DatastoreRecords } from "./new-vault-rows.ts";
import type { RebuildPlan } from "./plan-rebuild.ts";
import { RebuildThread } from "./rebuild-thread.ts";
import {
  RehydrationCancelledError,
  type RehydrationError,
  type RehydrationResult,
} from "./rehydration-result.ts";
import { runRehydrateWorker } from "./run-rehydrate-worker.ts";
import type { TakeOver } from "./take-over-from-old-database.ts";
import type { TakenSource } from "./take-over-sources.ts";
import { whileVaultIsClosed } from "./while-vault-is-closed.ts";

/**
 * The three optional hooks are skipped where they are absent. During the exchange the old database
 * is closed first, the inbox is looked up before the new database is finished, and the old rows
 * are forgotten as the last step before the new file takes its place.
 */
export interface RehydrationPlaces {
  readonly vaultsBasePath: string;
  readonly vaultsDataPath: string;
  readonly vaultService: Pick<VaultService, "getVault" | "claimVault">;
  readonly userId: string;
  /** Lets go of the vault's old database, which nobody opens again. */
  readonly closeOldDatabase?: (vaultId: string) => Promise<void>;
  /** Where files are put that the vault is to import by itself. */
  readonly findInbox?: (vaultId: string, dataFolder: string) => Promise<string>;
  /** Removes what refers to the rows of the old database, just before the new one takes its place. */
  readonly forgetOldRows?: (vaultId: string) => Promise<void>;
}

/** The last of them comes while the database is completed: then all datastores are loaded. */
export type RehydrationStage = "starting" | "loading" | "completed" | "finishing";

/**
 * The index starts at 0. Percent is 0 for "starting" and 100 for "completed" and "finishing". A
 * datastore that failed or was loaded as a makeshift gets its "completed" only during the
 * takeover, after "finishing" was told, or not at all.
 */
export type OnRehydrationProgress = (
  datastoreIndex: number,
  datastoreCount: number,
  datastoreGuid: string,
  stage: RehydrationStage,
  percent: number,
) => void;

const logger = OTelLoggerFactory.getLogger("kestrune.services.vault.rehydration");
const NOTHING_LEFT = "Nothing of it could be read";
const WORKER = locateWorkerScript("rehydrate-worker.ts");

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
  // The user may have moved it.
  const registered = await places.vaultService.getVault(vaultId);
  // A vault without a registration is looked for under its id in the common data folder, so a
  // vault can be rebuilt before anything knows of it.
  const dataFolder = registered?.path ?? join(places.vaultsDataPath, vaultId);
  const run = new Rehydration(places, vaultId, dataFolder, onProgress, abortSignal);
  return run.run();
}

/**
 * Good for a single run: the counters start at zero once, and the thread is ended when the run is
 * over.
 */
class Rehydration {
  readonly #places: RehydrationPlaces;
  readonly #vaultId: string;
  readonly #dataFolder: string;
  readonly #onProgress: OnRehydrationProgress;
  readonly #signal: AbortSignal;
  readonly #oldDatabasePath: string;
  readonly #database: NewVaultDatabase;
  readonly #thread = new RebuildThread();
  readonly #startedAt = performance.now();
  /**
   * Not readonly, because the takeover replaces the list: an error from loading is dropped once
   * the datastore came back in another way.
   */
  #errors: RehydrationError[] = [];
  /** Loaded from what is left in the vault's folder. The old database may have more. */
  readonly #makeshifts = new Map<string, RehydrateResult>();
  /**
   * GUIDs of datastores activated during the takeover for which a loss of exactly zero is not
   * established.
   */
  readonly #incomplete: string[] = [];
  /**
   * Goes up only after a datastore was activated. Makeshifts therefore don't count until the
   * takeover, and a zero there means that nothing was brought back.
   */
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
    this.#oldDatabasePath = join(places.vaultsBasePath, vaultId, `${vaultId}.db`);
    this.#database = new NewVaultDatabase(this.#oldDatabasePath);
  }

  async run(): Promise<RehydrationResult> {
    try {
      // The await matters: without it, the finally block would end the thread while the rebuild is
      // still using it.
      return await this.#rebuild();
    } finally {
      await this.#thread.end();
    }
  }

  async #rebuild(): Promise<RehydrationResult> {
    const vaultId = this.#vaultId;
    logger.info("Starting vault rehydration", { vaultId, dataFolder: this.#dataFolder });
    await this.#requireFolder();
    const manifest = await readExistingManifest(this.#dataFolder);
    const plan = await this.#plan();
    const guids = plan.datastores.map(({ guid }) => guid);
    // A count of null, which is unknown, doesn't pass for a record. Counts of null and 0 leave
    // this false, null and 2 make it true.
    const hasRecords = plan.records?.some(({ count }) => count !== null && count > 0);
    // Stops before a new database is created. Datastores without a package or mere records are
    // enough to go on, since the old database may supply the rest.
    if (guids.length === 0 && plan.unpackaged.length === 0 && !hasRecords) {
      throw new Error("No datastores found in vault-data directory");
    }
    logger.info("Found datastores for rehydration", { count: guids.length, guids });
    try {
      const result = await this.#build(plan, manifest?.vaultName ?? vaultId);
      // Comes after the exchange and swallows its own errors, so a failed claim can't lead to the
      // discarding below.
      await this.#claim(manifest?.vaultName ?? vaultId);
      const { errors: _, ...counts } = result;
      logger.info("Rehydration complete", counts);
      return result;
    } catch (error) {
      // Reached from the creation of the new database up to the exchange, so a half-built file
      // doesn't outlast a failed run.
      await this.#database.discard();
      // After a cancel, whatever error broke off the step is reported as the cancellation, so
      // callers need to know just one error class for it.
      throw this.#signal.aborted ? new RehydrationCancelledError() : error;
    }
  }

  async #requireFolder(): Promise<void> {
    const path = this.#dataFolder;
    // Uses lstat, since stat would follow a symlink and report its target. A path that can't be
    // read gives undefined, passes both checks here and is left to requireVaultFolder.
    const entry = await lstat(path).catch(() => undefined);
    if (entry?.isSymbolicLink()) throw new Error("Vault data path is a symlink");
    if (entry && !entry.isDirectory()) throw new Error("Vault data path is not a directory");
    await requireVaultFolder({ id: this.#vaultId, path, databasePath: this.#oldDatabasePath });
  }

  #plan(): Promise<RebuildPlan> {
    const places = { dataFolder: this.#dataFolder, databasePath: this.#oldDatabasePath };
    return this.#thread.run("planRebuild", places, this.#signal);
  }

  /**
   * Answers only after the exchange. The records made here, keyed by GUID, carry the ids under
   * which the worker and the later activation write, so they are handed on to both phases.
   */
  async #build(plan: RebuildPlan, vaultName: string): Promise<RehydrationResult> {
    const { datastores } = plan;
    const { path } = this.#database;
    const records = await this.#thread.run("createNewDatabase", { path, plan });
    logger.info("Created vault database", { path });
    logger.info("Created datasource/datastore/event records", { count: records.size });
    for (const [index, datastore] of datastores.entries()) {
      // Cancelling is checked between datastores too, as not each step is given the signal.
      this.#throwIfCancelled(index);
      await this.#loadDatastore(datastore, records.get(datastore.guid)!, (stage, percent) =>
        this.#onProgress(index, datastores.length, datastore.guid, stage, percent),
      );
    }
    this.#throwIfCancelled(datastores.length);
    const lastGuid = datastores.at(-1)?.guid ?? "";
    this.#onProgress(datastores.length - 1, datastores.length, lastGuid, "finishing", 100);
    await this.#thread.run("completeVaultDatabase", path, this.#signal);
    return this.#takePlace(records, vaultName);
  }

  /**
   * Ends in one of three ways: activated and counted, put by as a makeshift, or noted as an error.
   * It throws only when the run was cancelled or the vault's folder no longer passes its check.
   */
  async #loadDatastore(
    { guid }: RehydratableDatastore,
    records: DatastoreRecords,
    tell: (stage: RehydrationStage, percent: number) => void,
  ): Promise<void> {
    tell("starting", 0);
    try {
      const folder = join(this.#dataFolder, VAULT_DATA_ENTRIES.datastores, guid);
      const chosen = await this.#thread.run("choosePackage", folder, this.#signal);
      if (!chosen) throw new Error(NOTHING_LEFT);
      const result = await this.#runWorker(guid, chosen, records, (percent) => tell("loading", percent));
      if (!result.success) throw new Error(result.error?.message ?? "Unknown worker error");
      // An older state is loaded but not activated yet. The takeover decides later whether the old
      // database has something to put in its stead.
      if (!chosen.isNewestState) {
        this.#makeshifts.set(guid, result);
        return;
      }
      const origin = await this.#findOrigin(guid, chosen);
      await this.#thread.run("activateDatastore", { path: this.#database.path, records, result, origin });
      this.#countBroughtBack(result);
      tell("completed", 100);
    } catch (error) {
      if (this.#signal.aborted) throw error;
      // Tells a broken datastore from a lost folder. If the whole folder is gone, the run ends
      // here instead of noting the same failure for each remaining datastore.
      await this.#requireFolder();
      this.#errors.push({ datastoreGuid: guid, error: messageOf(error) });
      logger.warn("Datastore rehydration failed", { guid, error: messageOf(error) });
    }
  }

  #countBroughtBack({ datastoreGuid: guid, blockCount }: Pick<TakenSource, "datastoreGuid" | "blockCount">) {
    this.#totalBlocks += blockCount;
    this.#succeeded += 1;
    logger.info("Datastore rehydrated", { guid, blockCount });
  }

  /** Without it, the changes of the next package can't be counted from what the datastore holds now. */
  async #findOrigin(guid: string, { sequence }: ChosenPackage): Promise<DatastoreOrigin | undefined> {
    const datastoreDir = join(this.#dataFolder, VAULT_DATA_ENTRIES.datastores, guid);
    // An origin is given only if the loaded package is the newest one in the datastore's folder.
    if (!(await hasNewestPackage(datastoreDir, sequence))) return undefined;
    const latest = { datastoreGuid: guid, eventSequence: sequence };
    // A failed search counts as no import found: the sequence is still kept, only the archive path
    // is missing.
    const behind = await findImportBehind(this.#dataFolder, latest).catch(() => undefined);
    if (!behind) return { sequence, archivedIn: undefined };
    const manifest = join(eventDataDir(datastoreDir, behind.eventSequence), SOURCE_MANIFEST_FILENAME);
    const path = buildVaultUri(vaultDatabaseName(this.#vaultId), behind.eventPackagePath);
    // The path is given only where the source manifest exists in that event's data folder. The
    // existence check uses the path on disk, while the answer is a vault URI.
    return { sequence, archivedIn: (await pathExists(manifest)) ? path : undefined };
  }

  async #runWorker(
    guid: string,
    { csvPath, csvBytes }: ChosenPackage,
    { datastoreId, datasourceId, datasourceName, eventId }: DatastoreRecords,
    onProgress: (percent: number) => void,
  ) {
    // The worker gets a temporary database of its own per datastore. It is removed with its side
    // files in the finally block, whether the worker succeeded, failed or was cancelled.
    const tempDbPath = this.#database.temporaryPath(guid);
    const data = {
      importId: randomUUID(),
      vaultId: this.#vaultId,
      vaultPath: this.#dataFolder,
      datastoreId,
      datastoreGuid: guid,
      datasourceName,
      datasourceId,
      eventId,
      csvPath,
      csvBytes,
      tempDbPath,
    };
    try {
      return await runRehydrateWorker({
        entry: WORKER,
        data,
        userId: this.#places.userId,
        signal: this.#signal,
        onProgress,
        databasePath: this.#database.path,
        databaseFolder: this.#database.folder,
      });
    } finally {
      // The next datastore may use the same name.
      for (const ending of ["", "-wal", "-shm", "-journal"]) await rm(tempDbPath + ending, { force: true });
    }
  }

  async #takePlace(
    records: ReadonlyMap<string, DatastoreRecords>,
    vaultName: string,
  ): Promise<RehydrationResult> {
    const { closeOldDatabase, forgetOldRows } = this.#places;
    const vaultId = this.#vaultId;
    this.#throwIfCancelled(records.size);
    return whileVaultIsClosed(this.#oldDatabasePath, async () => {
      await closeOldDatabase?.(vaultId);
      const { path } = this.#database;
      // Planned a second time, after the old database was closed. This plan, not the one from the
      // start, decides about the takeover and the imported files.
      const plan = await this.#plan();
      await this.#thread.run("describeSources", { path, plan });
      const leftBehind = await this.#takeOver(plan, records);
      // An empty vault is no better than the one that is there.
      if (this.#succeeded === 0 && this.#errors[0]) throw new Error(this.#errors[0].error);
      // Must follow the takeover, which still changes errors, counts and the incomplete list. The
      // duration is taken here too, so the steps below aren't part of it.
      const result = this.#summarize(leftBehind);
      const importedFiles = await this.#findImportedFiles(plan);
      const folders = await listDatastoreFolders(this.#dataFolder);
      await this.#thread.run("finishNewDatabase", { path, result, vaultName, folders, importedFiles });
      // Last look at the folder and the signal while the old database is still in place. An error
      // here discards the new file; past this point, cancelling is no longer checked.
      await this.#requireFolder();
      this.#throwIfCancelled(records.size);
      // Comes after all the checks, because what it removes belongs to the old rows and would be
      // missed if the old database stayed.
      await forgetOldRows?.(vaultId);
      const keptPath = this.#database.takePlace();
      setAsideMigrationBackups(this.#oldDatabasePath);
      if (keptPath) logger.info("The vault's old database is kept", { vaultId, keptPath });
      return result;
    });
  }

  async #takeOver(
    { datastores, unpackaged }: RebuildPlan,
    records: ReadonlyMap<string, DatastoreRecords>,
  ): Promise<TakeOver["leftBehind"]> {
    // Tells the takeover how many blocks each makeshift brought, by GUID, so that it has a number
    // to hold against the old database.
    const loadedCounts = new Map(
      Array.from(this.#makeshifts, ([guid, { blockCount }]) => [guid, blockCount] as const),
    );
    const databases = { path: this.#database.path, oldPath: this.#oldDatabasePath, loadedCounts };
    const takeOver = await this.#thread.run("takeOverFromOldDatabase", databases, this.#signal);
    const { sources, leftBehind } = takeOver;
    // True for null as well, where nothing could be read: null?.length is undefined, which is not
    // 0. Only an empty list passes quietly.
    if (leftBehind?.length !== 0) {
      logger.warn("Not everything could be read in the vault's old database", { leftBehind });
    }
    const taken = new Map(sources.map((source) => [source.datastoreGuid, source]));
    const guids = [...datastores, ...unpackaged].map(({ guid }) => guid);
    for (const [index, guid] of guids.entries()) {
      // What came from the old database goes before the makeshift. A datastore with neither is
      // skipped and keeps the error it may have.
      const result = taken.get(guid) ?? this.#makeshifts.get(guid);
      if (!result) continue;
      await this.#thread.run("activateDatastore", {
        path: databases.path,
        records: records.get(guid)!,
        result,
      });
      this.#errors = this.#errors.filter(({ datastoreGuid }) => datastoreGuid !== guid);
      // A loss of 0 means complete. A loss of 3, an unknown loss (null) and a makeshift with no
      // taken source (undefined) all put the datastore on the list.
      if (taken.get(guid)?.lostCount !== 0) this.#incomplete.push(guid);
      this.#countBroughtBack(result);
      // Counted over both lists, unlike during loading. With 3 packaged and 2 unpackaged
      // datastores, the first unpackaged one is told as index 3 of 5.
      this.#onProgress(index, guids.length, guid, "completed", 100);
    }
    for (const { guid } of unpackaged) {
      // Packaged datastores had their chance to note an error while loading. These were never
      // loaded, so theirs is noted here.
      if (!taken.has(guid)) this.#errors.push({ datastoreGuid: guid, error: NOTHING_LEFT });
    }
    return leftBehind;
  }

  async #findImportedFiles({ datastores, notes }: RebuildPlan): Promise<ImportedFile[]> {
    const inbox = await this.#places.findInbox?.(this.#vaultId, this.#dataFolder);
    if (inbox === undefined) return [];
    // A datastore without notes adds nothing to the list.
    const sources = datastores.flatMap(({ guid }) => notes.get(guid) ?? []);
    return listImportedFiles(inbox, sources);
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

  #summarize(leftBehind: RehydrationResult["leftBehind"]): RehydrationResult {
    return {
      vaultId: this.#vaultId,
      datastoresSucceeded: this.#succeeded,
      datastoresFailed: this.#errors.length,
      totalBlocks: this.#totalBlocks,
      durationMs: Math.round(performance.now() - this.#startedAt),
      errors: this.#errors,
      incomplete: this.#incomplete,
      leftBehind,
    };
  }

  /**
   * The index serves the log alone: it is the datastore about to be loaded, or the number of
   * datastores once the loading is over.
   */
  #throwIfCancelled(index: number): void {
    if (!this.#signal.aborted) return;
    logger.info("Rehydration cancelled", { vaultId: this.#vaultId, index });
    throw new RehydrationCancelledError();
  }
}
