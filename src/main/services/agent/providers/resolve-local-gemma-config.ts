import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { WorkerPoolSubsystem } from "../../../core/workers/worker-pool-subsystem.ts";
import type { SettingsStorage } from "../../../database/storage/settings-storage.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { validateGemmaModelPath } from "../../local-models/validate-gemma-model-path.ts";
import type { FlagCache } from "../../settings/flag-cache.ts";
import type { LocalGemmaConfig, LocalGemmaOptions } from "./local-provider-options.ts";

/** Each is looked up when it is needed, and may be missing. */
export interface LocalGemmaParts {
  readonly getFlags: () => Pick<FlagCache, "isEnabled" | "getCurrentUserId"> | undefined;
  readonly getSettings: () => Pick<SettingsStorage, "getUserSettings"> | undefined;
  readonly getWorkerPool: () => WorkerPoolSubsystem | undefined;
}

export const LOCAL_GEMMA_FLAG = "local-gemma-enabled";
const PATH_PREFERENCE = "local-gemma-model-path";

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.providers");

/** Undefined while the model is switched off or no file is chosen; throws for a file or a runtime that can't be used. */
export async function resolveLocalGemmaConfig(
  options: LocalGemmaOptions,
  parts: LocalGemmaParts,
  environment: NodeJS.ProcessEnv,
): Promise<LocalGemmaConfig | undefined> {
  const environmentPath = environment.LOCAL_GEMMA_MODEL_PATH?.trim() || undefined;
  const isEnabled =
    options.enabled ??
    (environment.LOCAL_GEMMA_ENABLED?.trim() === "true" || environmentPath !== undefined || isFlagOn(parts));
  if (!isEnabled) return undefined;
  const path = options.modelPath?.trim() || environmentPath || (await readPreferredPath(parts));
  if (!path) return undefined;
  const file = await validateGemmaModelPath(path);
  if (!file.ok) {
    throw new Error(
      `LOCAL_GEMMA_INVALID_MODEL: ${PATH_PREFERENCE} must point to a Gemma 4 instruct GGUF (${file.error})`,
    );
  }
  const workerPool = options.workerPool ?? findWorkerPool(parts);
  if (!workerPool) throw new Error("LOCAL_GEMMA_RUNTIME_ERROR: WorkerPoolSubsystem is unavailable");
  const { gpuLayers } = options;
  return {
    modelPath: file.realpath,
    modelId: file.modelId,
    workerPool,
    ...(gpuLayers !== undefined && { gpuLayers }),
  };
}

function isFlagOn({ getFlags }: LocalGemmaParts): boolean {
  try {
    return getFlags()?.isEnabled(LOCAL_GEMMA_FLAG) ?? false;
  } catch (error) {
    logger.debug("Could not read local Gemma feature flag", { error: messageOf(error) });
    return false;
  }
}

async function readPreferredPath({ getFlags, getSettings }: LocalGemmaParts): Promise<string | undefined> {
  try {
    const userId = getFlags()?.getCurrentUserId();
    if (!userId) return undefined;
    const path = (await getSettings()?.getUserSettings(userId))?.preferences[PATH_PREFERENCE];
    return typeof path === "string" ? path.trim() || undefined : undefined;
  } catch (error) {
    logger.debug("Could not read local Gemma model path preference", { error: messageOf(error) });
    return undefined;
  }
}

function findWorkerPool({ getWorkerPool }: LocalGemmaParts): WorkerPoolSubsystem | undefined {
  try {
    return getWorkerPool();
  } catch (error) {
    logger.debug("Could not resolve WorkerPoolSubsystem for local Gemma", { error: messageOf(error) });
    return undefined;
  }
}
