import type { SerializedServiceError } from "../../core/errors/recovery/rehydrate-service-error.ts";
import type { CooperativeCancelSignal } from "../../core/workers/cooperative-cancel-signal.ts";
import type { LocalGpuLayers } from "../local-models/llama-engine.ts";
import type { SemanticTextRecord } from "../vectors/workers/semantic-vector-record.ts";
import type { VectorStoreTarget } from "../vectors/workers/vector-store-target.ts";
import type { EmbeddingIntent } from "./providers/embedding-provider.ts";

interface LocalModelTask {
  /** Of the GGUF file. */
  readonly modelPath: string;
  /** Layers that the graphics card takes over. */
  readonly gpuLayers?: LocalGpuLayers | undefined;
  /** Added by the pool: its worker stops by itself. */
  readonly cancelSignal?: CooperativeCancelSignal;
}

export interface LocalEmbedInferenceTask extends LocalModelTask {
  readonly kind: "inference";
  readonly texts: readonly string[];
  readonly intent: EmbeddingIntent;
}

export interface LocalEmbedPersistTask extends LocalModelTask {
  readonly kind: "embed-and-persist";
  readonly records?: readonly SemanticTextRecord[] | undefined;
  /** Blocks whose vectors go. */
  readonly deleteGuids?: readonly string[] | undefined;
  /** Needed unless the vectors are in LanceDB. */
  readonly semanticDbPath?: string | undefined;
  /** "provider:model" of the vault's collection. */
  readonly modelKey: string;
  /** Records that are written at once. */
  readonly batchSize?: number | undefined;
  readonly vectorStore?: VectorStoreTarget | undefined;
}

/** Lets go of the model. */
export interface LocalEmbedDisposeTask {
  readonly kind: "dispose";
}

export type LocalEmbedTask = LocalEmbedInferenceTask | LocalEmbedPersistTask | LocalEmbedDisposeTask;

export interface LocalEmbedInferenceResult {
  readonly kind: "inference";
  /** One for each text: empty where the model made none. */
  readonly embeddings: readonly (readonly number[])[];
  /** Of the model; 0 when none is loaded. */
  readonly dimensions: number;
  readonly modelPath: string;
  readonly durationMs: number;
  /** Whether the model's vectors come with length 1. */
  readonly preNormalized: boolean;
}

export interface LocalEmbedPersistResult {
  readonly kind: "embed-and-persist";
  /** Vectors written. */
  readonly embedded: number;
  readonly deleted: number;
  /** Records not written. */
  readonly failed: number;
  readonly durationMs: number;
  readonly serializedError?: SerializedServiceError;
}

export interface LocalEmbedDisposeResult {
  readonly kind: "dispose";
  readonly hadCachedContext: boolean;
  /** Whether all of it was released. */
  readonly disposed: boolean;
  readonly errors?: readonly string[];
}

export type LocalEmbedResult = LocalEmbedInferenceResult | LocalEmbedPersistResult | LocalEmbedDisposeResult;
