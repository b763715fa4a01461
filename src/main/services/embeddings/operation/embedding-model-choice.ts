import { basename } from "node:path";
import type { WorkerPoolSubsystem } from "../../../core/workers/worker-pool-subsystem.ts";
import type { SettingsStorage } from "../../../database/storage/settings-storage.ts";
import type { FlagCache } from "../../settings/flag-cache.ts";
import { createEmbeddingProvider } from "../providers/create-embedding-provider.ts";
import type { EmbeddingProviderName } from "../providers/embedding-provider.ts";
import { resolveLocalEmbeddingModelPath } from "./resolve-local-embedding-model-path.ts";

export interface ChosenEmbeddingModel {
  readonly provider: EmbeddingProviderName;
  readonly model: string;
  /** "provider:model". */
  readonly modelKey: string;
  /** Of a model on this computer. */
  readonly modelPath?: string;
  /** Texts that are embedded and written at once. */
  readonly batchSize: number;
}

/** Whether texts leave this computer. */
export function isCloudModel({ provider }: Pick<ChosenEmbeddingModel, "provider">): boolean {
  return provider !== "local-llama";
}

export type CloudEmbeddingService = "gemini" | "openai";

export interface EmbeddingChoiceParts {
  readonly getSettingsStorage: () =>
    | Pick<SettingsStorage, "getUserSettings" | "updateUserSettings">
    | undefined;
  readonly flags: Pick<FlagCache, "isEnabled" | "getCurrentUserId">;
  /** Only to measure models on this computer. */
  readonly workerPool?: Pick<WorkerPoolSubsystem, "runTask"> | undefined;
}

const SERVICE_PREFERENCE = "embedding-service";
const CLOUD_DIMENSIONS = 768;

const CLOUD_MODELS: Readonly<Record<CloudEmbeddingService, ChosenEmbeddingModel>> = {
  // One request each: the service allows few of them, and a failed one is repeated with all of its texts.
  gemini: describe("gemini", "gemini-embedding-001", 100),
  openai: describe("openai", "text-embedding-3-small", 1000),
};
const LOCAL_BATCH_SIZE = 250;

/** What the user wants texts to be embedded with. As long as there is no choice, no text goes anywhere. */
export class EmbeddingModelChoice {
  readonly #parts: EmbeddingChoiceParts;
  readonly #localDimensions = new Map<string, number>();

  constructor(parts: EmbeddingChoiceParts) {
    this.#parts = parts;
  }

  /** Nothing while embedding is switched off, or no service or model is chosen. */
  async find(): Promise<ChosenEmbeddingModel | undefined> {
    const { flags, getSettingsStorage } = this.#parts;
    if (!flags.isEnabled("embedding-enabled")) return undefined;
    const userId = flags.getCurrentUserId();
    const storage = getSettingsStorage();
    // Whoever wants a model on this computer wants no text to leave it, also while the model is missing.
    if (flags.isEnabled("local-embedding-enabled")) {
      const modelPath = await resolveLocalEmbeddingModelPath(storage, userId);
      return modelPath
        ? { ...describe("local-llama", basename(modelPath), LOCAL_BATCH_SIZE), modelPath }
        : undefined;
    }
    const settings = userId ? await storage?.getUserSettings(userId) : undefined;
    const service = settings?.preferences[SERVICE_PREFERENCE];
    return service === "gemini" || service === "openai" ? CLOUD_MODELS[service] : undefined;
  }

  /** For jobs that were begun before the user thought better of it. */
  async isWanted(modelKey: string): Promise<boolean> {
    return (await this.find())?.modelKey === modelKey;
  }

  /** Null gives up the last choice. */
  async choose(service: CloudEmbeddingService | null): Promise<void> {
    const userId = this.#parts.flags.getCurrentUserId();
    const storage = this.#parts.getSettingsStorage();
    if (!userId || !storage) throw new Error("Nobody has signed in");
    await storage.updateUserSettings(userId, { preferences: { [SERVICE_PREFERENCE]: service } });
  }

  /** The length of a model's vectors. A model on this computer has to be loaded for it, and fails if it can't be. */
  async measure({ provider, modelPath }: ChosenEmbeddingModel): Promise<number> {
    if (!modelPath) return CLOUD_DIMENSIONS;
    const known = this.#localDimensions.get(modelPath);
    if (known) return known;
    const { workerPool } = this.#parts;
    const [vector] = await createEmbeddingProvider(provider, { modelPath, workerPool }).embedBatch(
      ["probe"],
      "document",
    );
    const dimensions = vector?.length;
    if (!dimensions) throw new Error("The embedding model gives no vectors");
    this.#localDimensions.set(modelPath, dimensions);
    // From now on the window knows how the model fares.
    await createEmbeddingProvider(provider, { modelPath, workerPool, dimensions }).validateApiKey();
    return dimensions;
  }
}

function describe(provider: EmbeddingProviderName, model: string, batchSize: number): ChosenEmbeddingModel {
  return { provider, model, modelKey: `${provider}:${model}`, batchSize };
}
