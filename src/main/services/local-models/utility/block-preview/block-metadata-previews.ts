import {
  MAX_PREVIEW_BLOCKS,
  MAX_PREVIEW_CHARS,
} from "../../../../../../shared/actions/block-preview-limits.ts";
import type { CentralEventBus } from "../../../../core/event-bus/central-event-bus.ts";
import type { NamedLogger } from "../../../../core/logging/named-logger.ts";
import type { WorkerPoolSubsystem } from "../../../../core/workers/worker-pool-subsystem.ts";
import { DatabaseAPI } from "../../../../database/database-api.ts";
import type { DatabaseInfrastructure } from "../../../../database/database-infrastructure.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { ActionInvocationContext } from "../../../action-registry/action-definition.ts";
import { namesVault } from "../../../block-navigation/names-vault.ts";
import { fetchBlocksByIds } from "../../../data-grid/fetch-blocks-by-ids.ts";
import { fetchVisibleBlocks } from "../../../reading-scope/fetch-visible-blocks.ts";
import { READS_EVERYTHING } from "../../../reading-scope/reading-scope.ts";
import type { BlockWithDatastore } from "../../../vault-query/fetch-blocks-by-id.ts";
import { generateInTurn } from "../generate-in-turn.ts";
import { isTooLong } from "../is-too-long.ts";
import type { LocalUtilityResult } from "../local-utility-result.ts";
import { LocalUtilityService } from "../local-utility-service.ts";
import {
  type LocalUtilitySettingsAccess,
  resolveLocalUtilitySettings,
} from "../resolve-local-utility-settings.ts";
import { WorkerPoolUtilityGenerator } from "../worker-pool-utility-generator.ts";
import { buildMetadataPreviewRequest } from "./build-metadata-preview-request.ts";
import { buildPreviewBlocksText, type PreviewBlock } from "./build-preview-blocks-text.ts";
import { buildPreviewDiagnostics } from "./build-preview-diagnostics.ts";
import type {
  BlockAiMetadataPreviewInput,
  BlockAiMetadataPreviewResult,
} from "./create-block-ai-metadata-preview-action.ts";
import { normalizeMetadataPreview } from "./normalize-metadata-preview.ts";

type UtilityWorkerPool = Pick<WorkerPoolSubsystem, "runTask">;

export interface BlockPreviewParts extends LocalUtilitySettingsAccess {
  readonly dbInfra: DatabaseInfrastructure;
  readonly getWorkerPool: () => UtilityWorkerPool | undefined;
  readonly fetchBlocks?: typeof fetchBlocksByIds;
  readonly logger?: NamedLogger;
  readonly eventBus?: CentralEventBus;
  readonly createUtilityService?: (
    modelPath: string,
    workerPool: UtilityWorkerPool,
  ) => Pick<LocalUtilityService, "generate">;
}

type Outcome = Omit<BlockAiMetadataPreviewResult, "ok" | "warnings" | "error">;

interface PreviewInput {
  readonly modelPath: string;
  readonly text: string;
  readonly target: NonNullable<Outcome["target"]>;
}

/** As many as the context has room for beside an answer. */
const MOST_TOKENS = 3200;
/** What is left for the next attempt, where the model takes less. */
const SHORTER = 3 / 4;
const FEWEST_TOKENS = 500;

/** A step that ends a preview without one. */
class PreviewRefusal extends Error {
  readonly code: string;
  readonly target: Outcome["target"];

  constructor(code: string, message: string, target?: Outcome["target"]) {
    super(message);
    this.code = code;
    this.target = target;
  }
}

/** Has the utility model suggest metadata for blocks of the active vault. */
export class BlockMetadataPreviews {
  readonly #parts: BlockPreviewParts;
  /** By the path of their model. */
  readonly #services = new Map<string, Pick<LocalUtilityService, "generate">>();

  constructor(parts: BlockPreviewParts) {
    this.#parts = parts;
  }

  async preview(
    input: BlockAiMetadataPreviewInput,
    invocation: ActionInvocationContext,
  ): Promise<BlockAiMetadataPreviewResult> {
    try {
      return await this.#preview(input, invocation);
    } catch (failure) {
      if (!(failure instanceof PreviewRefusal)) throw failure;
      const { code, message, target } = failure;
      return refuse(code, message, { target });
    }
  }

  async #preview(
    { blockIds: wantedIds, database }: BlockAiMetadataPreviewInput,
    invocation: ActionInvocationContext,
  ): Promise<BlockAiMetadataPreviewResult> {
    const blockIds = isNamedByVault(wantedIds)
      ? [...new Set(wantedIds)]
      : [...new Set(wantedIds.map((id) => id.trim()).filter(Boolean))];
    const vaultId = findVault(database, invocation);
    checkSelection(blockIds);
    const modelPath = await this.#findModel(invocation.ctx.actorId);
    const blocks = await this.#fetch(vaultId, blockIds, invocation);
    const service = this.#getPreviewUtilityService(modelPath);
    for (let mostTokens = MOST_TOKENS; ; mostTokens = Math.floor(mostTokens * SHORTER)) {
      const text = buildPreviewBlocksText(blocks, mostTokens);
      const target = { database: vaultId, blockIds, blockCount: blocks.length, inputChars: text.length };
      if (text.length > MAX_PREVIEW_CHARS) {
        const message = `Utility preview input has ${text.length} characters; reduce the selection below ${MAX_PREVIEW_CHARS}`;
        throw new PreviewRefusal("input-too-large", message, target);
      }
      const result = await generate(service, { modelPath, text, target }, invocation);
      if (!isTooLong(result) || mostTokens < FEWEST_TOKENS) return toPreviewResult(result, target);
    }
  }

  async #findModel(userId: string): Promise<string> {
    const warning = "Failed to resolve settings storage for Utility preview";
    const settings = await resolveLocalUtilitySettings(this.#parts, userId, warning);
    if (!settings.ok) throw new PreviewRefusal(settings.error.code, settings.error.message);
    return settings.modelPath;
  }

  /** In the order in which they were asked for. */
  async #fetch(
    database: string,
    ids: BlockAiMetadataPreviewInput["blockIds"],
    { ctx: context }: ActionInvocationContext,
  ): Promise<PreviewBlock[]> {
    const { fetchBlocks = fetchBlocksByIds, dbInfra, logger } = this.#parts;
    let found: PreviewBlock[];
    try {
      if (isNamedByVault(ids)) {
        const vault = new DatabaseAPI(context, dbInfra).vault(database);
        found = fetchVisibleBlocks(vault, { blockIds: ids, reader: READS_EVERYTHING }).map(toPreviewBlock);
      } else {
        const request = { database, ids, context, dbInfra, ...(logger && { logger }) };
        const { data } = await fetchBlocks(request);
        found = ids.flatMap((id) => data.find(({ sourceUid }) => sourceUid === id) ?? []);
      }
    } catch (error) {
      throw new PreviewRefusal("block-fetch-failed", messageOf(error));
    }
    if (found.length === 0) {
      throw new PreviewRefusal("no-blocks-found", "No matching blocks were found in accessible vaults");
    }
    return found;
  }

  #getPreviewUtilityService(modelPath: string): Pick<LocalUtilityService, "generate"> {
    const workerPool = this.#findWorkerPool();
    let service = this.#services.get(modelPath);
    if (!service) {
      const { createUtilityService, eventBus } = this.#parts;
      service =
        createUtilityService?.(modelPath, workerPool) ??
        new LocalUtilityService({
          configuredModelPath: modelPath,
          eventBus,
          maxQueueDepth: 1,
          generator: new WorkerPoolUtilityGenerator({ workerPool }),
        });
      this.#services.set(modelPath, service);
    }
    return service;
  }

  #findWorkerPool(): UtilityWorkerPool {
    let pool: UtilityWorkerPool | undefined;
    try {
      pool = this.#parts.getWorkerPool();
    } catch (error) {
      this.#parts.logger?.warn("Failed to resolve local utility worker pool", { error: messageOf(error) });
    }
    if (pool) return pool;
    throw new PreviewRefusal("runtime-unavailable", "Embedded GGUF utility worker pool is not available");
  }
}

const isNamedByVault = (ids: BlockAiMetadataPreviewInput["blockIds"]): ids is number[] =>
  typeof ids[0] === "number";

const toPreviewBlock = ({ block, datastore, datasource }: BlockWithDatastore): PreviewBlock => ({
  sourceUid: block.source_uid,
  content: block.content,
  datasourceName: datasource.name,
  datastoreName: datastore.name,
});

async function generate(
  service: Pick<LocalUtilityService, "generate">,
  { modelPath, text, target }: PreviewInput,
  invocation: ActionInvocationContext,
): Promise<LocalUtilityResult> {
  try {
    const request = buildMetadataPreviewRequest(text, target.database, invocation);
    return await generateInTurn(modelPath, service, request);
  } catch (error) {
    const message = messageOf(error) || "Local utility generation failed";
    const code = invocation.abortSignal?.aborted ? "generation-cancelled" : "generation-failed";
    throw new PreviewRefusal(code, message, target);
  }
}

function findVault(database: string | undefined, { ctx }: ActionInvocationContext): string {
  const { activeVaultId } = ctx.environment;
  if (!activeVaultId) {
    throw new PreviewRefusal("vault-required", "Block AI metadata previews require an active vault");
  }
  if (database !== undefined && !database.startsWith("vault-")) {
    throw new PreviewRefusal(
      "invalid-database",
      "Block AI metadata previews require a vault-scoped database",
    );
  }
  if (database !== undefined && !namesVault(database, activeVaultId)) {
    throw new PreviewRefusal(
      "vault-access-denied",
      "Block AI metadata previews can only run against the active vault",
    );
  }
  return activeVaultId;
}

function checkSelection(blockIds: readonly unknown[]): void {
  if (blockIds.length === 0) {
    throw new PreviewRefusal(
      "no-blocks-selected",
      "Select or collect at least one block before running Utility",
    );
  }
  if (blockIds.length > MAX_PREVIEW_BLOCKS) {
    const message = `Utility preview supports up to ${MAX_PREVIEW_BLOCKS} blocks at a time`;
    throw new PreviewRefusal("too-many-blocks", message);
  }
}

function toPreviewResult(
  result: LocalUtilityResult,
  target: Outcome["target"],
): BlockAiMetadataPreviewResult {
  const outcome = { target, diagnostics: buildPreviewDiagnostics(result) };
  const warnings = [...result.warnings];
  if (!result.ok) {
    const { message } = result.error;
    const code = isTooLong(result) ? "input-too-large" : result.error.code;
    return refuse(code, message || "Local utility generation failed", outcome, warnings);
  }
  const preview = normalizeMetadataPreview(result.output);
  if (preview) return { ok: true, ...outcome, preview, warnings };
  const message = "Local utility model returned metadata in an unsupported shape";
  return refuse("invalid-output", message, outcome, warnings);
}

function refuse(
  code: string,
  message: string,
  outcome: Outcome,
  warnings: string[] = [],
): BlockAiMetadataPreviewResult {
  return { ok: false, ...outcome, error: { code, message }, warnings };
}
