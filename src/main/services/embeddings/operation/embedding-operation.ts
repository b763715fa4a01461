import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type {
  AugmentationHost,
  AugmentationOperation,
  OperationGateResult,
  OperationRunResult,
} from "../../augmentation/operations/augmentation-operation.ts";
import type { ImportOperationCompleted } from "../../augmentation/operations/import-operation-completed.ts";
import type { FlagCache } from "../../settings/flag-cache.ts";
import { EMBEDDING_CONSUMER, type EmbeddingJobs } from "./embedding-jobs.ts";
import type { EmbeddingModelChoice } from "./embedding-model-choice.ts";
import type { VaultVectors } from "./vault-vectors.ts";

export interface EmbeddingOperationParts {
  readonly host: Pick<AugmentationHost, "isSwitchInProgress">;
  readonly flags: Pick<FlagCache, "isEnabled">;
  readonly choice: Pick<EmbeddingModelChoice, "find">;
  readonly vectors: Pick<VaultVectors, "deleteMissing" | "findModelKey">;
  readonly jobs: Pick<EmbeddingJobs, "create" | "mayEmbed">;
  /** Has all of the vault embedded with the chosen model, as soon as nothing is in the way. */
  readonly catchUp: () => void;
}

const logger = OTelLoggerFactory.getLogger("kestrune.augmentation.embedding-operation");

/** Has everything embedded that an import brings, and forgotten what it removes. */
export class EmbeddingOperation implements AugmentationOperation {
  readonly name = "embedding";
  readonly version = "1";
  readonly consumerName = EMBEDDING_CONSUMER;
  readonly requirements = {};
  readonly sourcePreference = "either";
  readonly #parts: EmbeddingOperationParts;

  constructor(parts: EmbeddingOperationParts) {
    this.#parts = parts;
  }

  async shouldRun({
    vaultId,
    tempDbPath,
    statistics,
  }: Pick<ImportOperationCompleted, "vaultId" | "tempDbPath" | "statistics">): Promise<OperationGateResult> {
    const isOn = this.#parts.flags.isEnabled("embedding-enabled");
    if (!isOn && !(await this.#hasVectorsToForget(vaultId, statistics))) return refuse("embedding-disabled");
    if (this.#parts.host.isSwitchInProgress(vaultId)) return refuse("switch-in-progress");
    if (!tempDbPath) return refuse("no-tempdb");
    if (!statistics) return refuse("no-statistics");
    const { blocksAdded = 0, blocksModified = 0, blocksDeleted = 0 } = statistics;
    if (blocksAdded + blocksModified + blocksDeleted > 0) return { ok: true };
    // An earlier import may have been cut off after its changes, which only count since this one.
    this.#parts.catchUp();
    return refuse("no-blocks-changed");
  }

  async execute(event: ImportOperationCompleted): Promise<OperationRunResult> {
    const result = await this.#createJob(event);
    if (result.status !== "completed") await this.#forgetDeleted(event);
    return result;
  }

  async #createJob(event: ImportOperationCompleted): Promise<OperationRunResult> {
    const { choice, vectors, jobs, catchUp } = this.#parts;
    const { vaultId, importId, datastoreId: datastoreGuid, tempDbPath, reaugment, isUpdate } = event;
    try {
      const chosen = await choice.find();
      const modelKey = await vectors.findModelKey(vaultId);
      if (chosen && modelKey && modelKey !== chosen.modelKey) {
        catchUp();
        return { status: "skipped", reason: "switch-in-progress" };
      }
      const model = chosen && (await jobs.mayEmbed(chosen, vaultId, datastoreGuid)) ? chosen : undefined;
      // Once there is one, it gets all that the vault holds by then.
      if (!model && !modelKey) return { status: "skipped", reason: "no-embedding-model" };
      const jobId = await jobs.create({
        vaultId,
        datasourceName: event.datasourceName,
        ...(model && { model }),
        isWhole: !isUpdate && !reaugment,
        source: { datastoreGuid, importId, tempDbPath, ...(reaugment && { reaugment }) },
      });
      return jobId ? { status: "completed", jobId } : { status: "failed", reason: "no-job-created" };
    } catch (cause) {
      catchUp();
      return { status: "failed", reason: "preflight-failed", cause };
    }
  }

  /**
   * Another job, or a change of the model, may be in the way until the user enters a key. Later imports wait behind this
   * one, so that what they have deleted goes as well.
   */
  async #forgetDeleted({ vaultId, datastoreId: datastoreGuid }: ImportOperationCompleted): Promise<void> {
    const { vectors } = this.#parts;
    try {
      if ((await vectors.findModelKey(vaultId)) === undefined) return;
      await vectors.deleteMissing(vaultId, datastoreGuid);
    } catch (error) {
      // The import's own job tries again.
      logger.warn("Deleted texts keep their vectors for now", {
        vaultId,
        datastoreGuid,
        error: messageOf(error),
      });
    }
  }

  /** What the user has deleted must not live on in vectors, whatever is switched off. */
  async #hasVectorsToForget(
    vaultId: string,
    { blocksModified = 0, blocksDeleted = 0 }: ImportOperationCompleted["statistics"] = {},
  ): Promise<boolean> {
    return (
      blocksModified + blocksDeleted > 0 && (await this.#parts.vectors.findModelKey(vaultId)) !== undefined
    );
  }
}

function refuse(reason: string): OperationGateResult {
  return { ok: false, reason };
}
