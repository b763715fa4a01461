import { existsSync } from "node:fs";
import { AugmentationIpcChannel } from "../../../../../shared/channels/augmentation.ts";
import { parseRecord } from "../../../../../shared/values.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { WorkerPoolSubsystem } from "../../../core/workers/worker-pool-subsystem.ts";
import type { ConnectionManager } from "../../../database/connection/connection-manager.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { SettingsStorage } from "../../../database/storage/settings-storage.ts";
import { vaultDatabaseNames } from "../../../database/vault-names.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { AugmentationSubsystem } from "../../augmentation/augmentation-subsystem.ts";
import { type AugmentationJob, AugmentationPauseReason } from "../../augmentation/jobs/augmentation-job.ts";
import { AugmentationJobRegistry } from "../../augmentation/jobs/augmentation-job-registry.ts";
import { type AugmentationJobContext, JobLoopOutcome } from "../../augmentation/jobs/augmentation-runner.ts";
import { createQueryBuilderDatastoreMetadataKv } from "../../datastore/datastore-metadata-kv.ts";
import { listOwedRewindEntries, markOwedColumnDone } from "../../datastore/rewind/owed-ledger.ts";
import { requireEmbeddingApiKey } from "../query/require-embedding-api-key.ts";
import type { EmbeddingSecretAccess } from "../query/resolve-embedding-api-key.ts";
import { clearSwitchMarker, readSwitchMarker } from "../switch/embedding-switch-marker.ts";
import { reconcileInterruptedSwitches } from "../switch/reconcile-interrupted-switches.ts";
import { switchVaultEmbeddingProvider } from "../switch/switch-vault-embedding-provider.ts";
import { listDerivedDatastores } from "./derived-texts.ts";
import { type EmbeddingJobs, NO_MODEL } from "./embedding-jobs.ts";
import {
  type ChosenEmbeddingModel,
  type EmbeddingModelChoice,
  isCloudModel,
} from "./embedding-model-choice.ts";
import type { TroubleMemory } from "./embedding-trouble.ts";
import { findEmbeddedDatastores } from "./find-embedded-datastores.ts";
import { hasPostponedImport } from "./has-postponed-import.ts";
import { KnownModelFiles } from "./known-model-files.ts";
import type { LeftOutDatastores } from "./left-out-datastores.ts";
import { oweSharedVectors } from "./owe-shared-vectors.ts";
import { findOwedDatastore } from "./read-datastore-coverage.ts";
import type { VaultVectors } from "./vault-vectors.ts";

export interface VaultEmbedderParts {
  readonly augmentation: Pick<
    AugmentationSubsystem,
    "acquireSwitchLock" | "releaseSwitchLock" | "deriveOwed" | "handleIpcRequest"
  >;
  readonly choice: EmbeddingModelChoice;
  readonly leftOut: Pick<LeftOutDatastores, "list">;
  readonly vectors: VaultVectors;
  readonly jobs: EmbeddingJobs;
  readonly secrets: EmbeddingSecretAccess;
  /** Remembers for the user what is in the way. */
  readonly trouble: Pick<TroubleMemory, "note" | "forget">;
  readonly workerPool: Pick<WorkerPoolSubsystem, "runTask">;
  readonly connectionManager: ConnectionManager;
  readonly getSettingsStorage: () => SettingsStorage | undefined;
  readonly getUserId: () => string | null;
  /** Searches remember for a while which model a vault has. */
  readonly forgetModels: () => void;
  readonly getActiveVaultId: () => string | undefined;
  /** The ids of those that are still to tell how they end. */
  readonly listUnfinishedImports: () => readonly string[];
}

/** Changes come in groups. */
const SETTLE_MS = 200;
const RETRY_MS = 60_000;
/** A busy database is free again soon. Each further failure has the next attempt wait longer. */
const FIRST_RETRY_MS = 1000;
/** A job that has just ended is still to be recorded as such. */
const AFTER_JOB_MS = 1000;
/** An import that has just ended is still to get a job of its own. */
const AFTER_IMPORT_MS = 2000;

/**
 * Sees to it that all of the open vault is embedded with the model that the user has chosen. Imports take care of
 * themselves; this is for what the vault held before, for a change of the model, and for whatever was missed.
 */
export class VaultEmbedder {
  readonly #parts: VaultEmbedderParts;
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.features.vault-embedder");
  /** Tried since the last change of the circumstances: what fails is not tried for ever. */
  readonly #attempted = new Set<string>();
  /** The datastore to embed next, unless something else turns out to see to it. */
  #candidate: { readonly datastoreGuid: string; readonly foundAt: number } | undefined;
  /** Whether derived texts are to be tried again. */
  #hasNewTexts = false;
  #serviceWithNewKey: string | undefined;
  readonly #modelFiles: KnownModelFiles;
  #running: Promise<void> = Promise.resolve();
  /** Vaults whose unfinished changes of the model are known by now. */
  readonly #reconciled = new Set<string>();
  #timer: NodeJS.Timeout | undefined;
  #wakesAt = 0;
  #lastWakingAt = 0;
  /** In a row. */
  #failureCount = 0;
  #isStopped = false;

  constructor(parts: VaultEmbedderParts) {
    this.#parts = parts;
    this.#modelFiles = new KnownModelFiles(parts);
  }

  /** To be called when the user has changed something, or has opened a vault. */
  begin(): void {
    this.#parts.trouble.forget();
    this.catchUp();
  }

  /** To be called when the user has entered a key for whichever service. */
  onKeyEntered(service: string): void {
    this.#serviceWithNewKey = service;
    this.begin();
  }

  /** To be called when an import has failed, or could not be embedded. */
  catchUp(): void {
    this.#attempted.clear();
    this.#failureCount = 0;
    this.#wakeIn(SETTLE_MS);
  }

  /** To be called when texts were derived from others. */
  onTextsDerived(): void {
    this.#hasNewTexts = true;
    this.#wakeIn(SETTLE_MS);
  }

  /** To be called after each run of an embedding job. */
  async onJobFinalized({ jobId, registry }: AugmentationJobContext, outcome: JobLoopOutcome): Promise<void> {
    this.#wakeIn(AFTER_JOB_MS);
    const job = registry.getJob(jobId);
    if (job && outcome === JobLoopOutcome.COMPLETED) await this.#settleRewinds(job);
  }

  /** What it is at ends with the services that do it. */
  stop(): void {
    this.#isStopped = true;
    clearTimeout(this.#timer);
  }

  /** What was to be seen to later isn't forgotten for something earlier. */
  #wakeIn(delayMs: number): void {
    const wakesAt = Date.now() + delayMs;
    this.#lastWakingAt = Math.max(this.#lastWakingAt, wakesAt);
    if (this.#isStopped || (this.#timer && this.#wakesAt <= wakesAt)) return;
    clearTimeout(this.#timer);
    this.#wakesAt = wakesAt;
    this.#timer = setTimeout(() => {
      this.#timer = undefined;
      if (this.#lastWakingAt > wakesAt) this.#wakeIn(this.#lastWakingAt - Date.now());
      this.#running = this.#running.then(() => this.#work());
    }, delayMs);
    this.#timer.unref();
  }

  async #work(): Promise<void> {
    const vaultId = this.#parts.getActiveVaultId();
    if (!vaultId || this.#isStopped) return;
    try {
      this.#reconcileSwitches(vaultId);
      // Before the user is known, it would seem as if they wanted nothing.
      if (!this.#parts.getUserId()) return;
      const model = await this.#parts.choice.find();
      if (model) await this.#adoptModel(vaultId, model);
      await this.#endUnwantedJobs(vaultId, model);
      await this.#forgetLeftOutDatastores(vaultId);
      await this.#resumeImports(vaultId);
      if (!model) return;
      await this.#resumeWithKey(vaultId, model);
      await this.#embedNextDatastore(vaultId, model);
      this.#failureCount = 0;
    } catch (error) {
      const details = { vaultId, error: messageOf(error) };
      this.#logger.warn("A vault could not be brought up to date with its embedding model", details);
      this.#wakeIn(Math.min(RETRY_MS, FIRST_RETRY_MS * 4 ** this.#failureCount));
      this.#failureCount += 1;
    }
  }

  #reconcileSwitches(vaultId: string): void {
    const path = this.#parts.vectors.semanticDbPath(vaultId);
    if (this.#reconciled.has(vaultId) || !existsSync(path)) return;
    this.#reconciled.add(vaultId);
    reconcileInterruptedSwitches(path);
  }

  /** Also finishes what an earlier process has begun. */
  async #adoptModel(vaultId: string, model: ChosenEmbeddingModel): Promise<void> {
    const { modelKey } = model;
    const { vectors, augmentation, workerPool, connectionManager, getSettingsStorage, getUserId } =
      this.#parts;
    const settingsStorage = getSettingsStorage();
    const userId = getUserId();
    if (!settingsStorage || !userId) return;
    let fromModelKey = await vectors.findModelKey(vaultId);
    if (fromModelKey === modelKey && (await this.#modelFiles.isReplaced(vaultId, model))) {
      fromModelKey = `${modelKey}:replaced`;
    }
    if (fromModelKey === undefined || fromModelKey === modelKey) {
      const marker = await readSwitchMarker(settingsStorage, userId, vaultId);
      if (marker) await clearSwitchMarker(settingsStorage, userId, vaultId);
      await this.#modelFiles.remember(vaultId, model);
      return;
    }
    await this.#checkUsable(model);
    // Their texts are embedded anew with all the others.
    await this.#cancel(this.#listJobs(vaultId));
    await switchVaultEmbeddingProvider({
      vaultId,
      fromModelKey,
      toModelKey: modelKey,
      userId,
      settingsStorage,
      workerPool,
      connectionManager,
      augmentationLock: augmentation,
      semanticDbPath: vectors.semanticDbPath(vaultId),
      dropVectorCollection: async () => {
        await vectors.dropCollection(vaultId);
        vectors.forgetModelKey(vaultId);
      },
    });
    await this.#modelFiles.remember(vaultId, model);
    this.#parts.forgetModels();
  }

  /** A vault keeps what its last model has made until the next one can take over. */
  async #checkUsable(model: ChosenEmbeddingModel): Promise<void> {
    const { choice, secrets, trouble } = this.#parts;
    try {
      await requireEmbeddingApiKey(model.provider, secrets);
      await choice.measure(model);
      trouble.forget();
    } catch (error) {
      trouble.note(error);
      throw error;
    }
  }

  /** The user may have changed their mind before a job was done. It would wait for ever, and keep others from its place. */
  async #endUnwantedJobs(vaultId: string, model: ChosenEmbeddingModel | undefined): Promise<void> {
    const unwanted: AugmentationJob[] = [];
    for (const job of this.#listJobs(vaultId)) {
      const modelKey = parseRecord(job.configJson)?.modelKey;
      if (modelKey === NO_MODEL.modelKey) continue;
      const isWanted = modelKey === model?.modelKey && (await this.#mayEmbed(model, job));
      if (!isWanted) unwanted.push(job);
    }
    await this.#cancel(unwanted);
    // They may not have come to it.
    for (const { datastoreGuid } of unwanted) await this.#forgetDeleted(vaultId, datastoreGuid);
  }

  async #forgetDeleted(vaultId: string, datastoreGuid: string): Promise<void> {
    const { vectors } = this.#parts;
    if ((await vectors.findModelKey(vaultId)) !== undefined)
      await vectors.deleteMissing(vaultId, datastoreGuid);
  }

  async #forgetLeftOutDatastores(vaultId: string): Promise<void> {
    const { jobs, leftOut, vectors } = this.#parts;
    const guids = [...(await leftOut.list())];
    if (guids.length === 0 || (await vectors.findModelKey(vaultId)) === undefined) return;
    const found = findEmbeddedDatastores(this.#connect(vaultId), guids);
    for (const { datastoreId: wholeDatastore, datastoreGuid } of found) {
      await jobs.create({ vaultId, isWhole: true, source: { datastoreGuid, wholeDatastore } });
    }
  }

  /** Some have waited for a change of the model, which the user may have taken back. */
  async #resumeImports(vaultId: string): Promise<void> {
    if (!(await hasPostponedImport(this.#connect(vaultId)))) return;
    this.#parts.augmentation.deriveOwed(vaultId);
    // One that can't be read any more gets no job: its datastore is embedded whole.
    this.#wakeIn(RETRY_MS);
  }

  async #mayEmbed(
    model: ChosenEmbeddingModel | undefined,
    { vaultId, datastoreGuid }: Pick<AugmentationJob, "vaultId" | "datastoreGuid">,
  ): Promise<boolean> {
    return model !== undefined && (await this.#parts.jobs.mayEmbed(model, vaultId, datastoreGuid));
  }

  async #cancel(jobs: readonly AugmentationJob[]): Promise<void> {
    for (const { jobId, vaultId } of jobs) {
      await this.#parts.augmentation.handleIpcRequest(AugmentationIpcChannel.CANCEL_JOB, { jobId, vaultId });
    }
  }

  /**
   * Jobs that wait for a key wait for the user, who may have entered it just now. With a new one, those go on too for which
   * the service took no more with the old one.
   */
  async #resumeWithKey(vaultId: string, { provider }: ChosenEmbeddingModel): Promise<void> {
    const { CREDENTIALS_EXPIRED, WAIT_FOR_QUOTA } = AugmentationPauseReason;
    const isNew = this.#serviceWithNewKey === provider;
    this.#serviceWithNewKey = undefined;
    const waiting = this.#listJobs(vaultId).filter(
      ({ pauseReason }) => pauseReason === CREDENTIALS_EXPIRED || (isNew && pauseReason === WAIT_FOR_QUOTA),
    );
    if (waiting.length === 0 || !(await this.#hasKey(provider))) return;
    for (const { jobId } of waiting) {
      if (this.#attempted.has(jobId)) continue;
      this.#attempted.add(jobId);
      await this.#parts.augmentation.handleIpcRequest(AugmentationIpcChannel.RESUME_JOB, { jobId, vaultId });
    }
  }

  /** One after the other: a job keeps a copy of all texts of its datastore. */
  async #embedNextDatastore(vaultId: string, model: ChosenEmbeddingModel): Promise<void> {
    const candidate = this.#candidate;
    this.#candidate = undefined;
    const isBusy = this.#listJobs(vaultId).some(
      ({ sourceType, pauseReason }) =>
        sourceType === "manual" && pauseReason !== AugmentationPauseReason.USER_PAUSE,
    );
    if (isBusy) {
      this.#wakeIn(RETRY_MS);
      return;
    }
    await this.#discountLostVectors(vaultId);
    await this.#oweSharedVectors(vaultId, model);
    if (this.#hasNewTexts) {
      for (const guid of listDerivedDatastores(this.#connect(vaultId))) this.#attempted.delete(guid);
      this.#hasNewTexts = false;
    }
    const unfinishedImports = this.#parts.listUnfinishedImports();
    const next = await findOwedDatastore(this.#connect(vaultId), {
      modelKey: model.modelKey,
      vectorsSince: await this.#parts.vectors.findVectorsSince(vaultId),
      isCloud: isCloudModel(model),
      excludedGuids: [...this.#attempted, ...(await this.#parts.leftOut.list())],
      unfinishedImports,
    });
    // One of them may end without a job of its own, just when nobody looks.
    if (unfinishedImports.length > 0) this.#wakeIn(RETRY_MS);
    if (!next) return;
    const { datastoreId: wholeDatastore, datastoreGuid } = next;
    const foundAt = candidate?.datastoreGuid === datastoreGuid ? candidate.foundAt : Date.now();
    const remainingMs = foundAt + AFTER_IMPORT_MS - Date.now();
    // Also when no job can be made yet: another wait would pass for a success, after which failures are counted anew.
    this.#candidate = { datastoreGuid, foundAt };
    if (remainingMs > 0) {
      this.#wakeIn(remainingMs);
      return;
    }
    if (!isCloudModel(model)) await this.#checkUsable(model);
    const source = { datastoreGuid, wholeDatastore };
    const jobId = await this.#parts.jobs.create({ vaultId, model, isWhole: true, source });
    this.#candidate = undefined;
    this.#attempted.add(datastoreGuid);
    this.#logger.info("A datastore is embedded whole", { vaultId, datastoreGuid, jobId });
    this.#wakeIn(AFTER_JOB_MS);
  }

  /** Or what was embedded before would pass for embedded again as soon as there is a first new vector. */
  async #discountLostVectors(vaultId: string): Promise<void> {
    if ((await this.#parts.vectors.findModelKey(vaultId)) !== undefined) return;
    const registry = new AugmentationJobRegistry(() => this.#connect(vaultId));
    await registry.discountCompletedJobs(vaultId, "embedding", "There are no vectors any more");
  }

  async #oweSharedVectors(vaultId: string, { modelKey }: ChosenEmbeddingModel): Promise<void> {
    const { vectors } = this.#parts;
    const vectorsSince = await vectors.findVectorsSince(vaultId);
    const countVectors = () => vectors.countByDatastore(vaultId);
    await oweSharedVectors(() => this.#connect(vaultId), countVectors, modelKey, vectorsSince);
  }

  /** All that ways back to earlier states owed is in a datastore that was embedded whole since. */
  async #settleRewinds({
    vaultId,
    datastoreGuid,
    createdAt,
    sourceType,
    configJson,
  }: AugmentationJob): Promise<void> {
    if (sourceType !== "manual" || parseRecord(configJson)?.isWhole !== true) return;
    try {
      await writeWithoutStalling(
        () => this.#connect(vaultId),
        (vault) => {
          for (const { datastoreId, sequence } of findRewindsBefore(vault, datastoreGuid, createdAt)) {
            const kv = createQueryBuilderDatastoreMetadataKv(vault);
            markOwedColumnDone(kv, datastoreId, sequence, "embedding");
          }
        },
      );
    } catch (error) {
      const details = { vaultId, datastoreGuid, error: messageOf(error) };
      this.#logger.warn("What a datastore owes since it went back could not be settled", details);
    }
  }

  async #hasKey(provider: ChosenEmbeddingModel["provider"]): Promise<boolean> {
    try {
      await requireEmbeddingApiKey(provider, this.#parts.secrets);
      return true;
    } catch {
      return false;
    }
  }

  /** Those that have not ended. */
  #listJobs(vaultId: string): AugmentationJob[] {
    const registry = new AugmentationJobRegistry(() => this.#connect(vaultId));
    return registry
      .findActiveJobs(vaultId)
      .filter(({ augmentationType }) => augmentationType === "embedding");
  }

  #connect(vaultId: string): QueryConnection {
    return this.#parts.connectionManager.getConnection(vaultDatabaseNames(vaultId).blocks);
  }
}

function findRewindsBefore(vault: QueryConnection, datastoreGuid: string, time: number) {
  const datastore = vault.get<{ _id: number }>("SELECT _id FROM datastore WHERE guid = ?", datastoreGuid);
  if (!datastore) return [];
  const earlier = vault.all<{ sequence: number }>(
    `SELECT event_sequence AS sequence FROM event_rewind JOIN event ON event._id = event_id
      WHERE datastore_guid = ? AND event.ctime <= ?`,
    datastoreGuid,
    time,
  );
  const sequences = new Set(earlier.map(({ sequence }) => sequence));
  return listOwedRewindEntries(vault.raw, datastore._id)
    .filter(({ eventSequence, embedding }) => embedding === "owed" && sequences.has(eventSequence))
    .map(({ eventSequence }) => ({ datastoreId: datastore._id, sequence: eventSequence }));
}
