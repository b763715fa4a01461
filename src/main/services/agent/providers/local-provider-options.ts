import type { WorkerPoolSubsystem } from "../../../core/workers/worker-pool-subsystem.ts";
import type { ManagedEndpointResolver } from "../../local-models/managed-server/managed-endpoint.ts";

/** Each wins over the environment variable of the same meaning. */
export interface LocalServerOptions {
  /** Whether the application runs the server itself. Without it, a `managedEndpoint` tells. */
  readonly mode?: "managed" | "external";
  readonly enabled?: boolean;
  readonly baseUrl?: string;
  readonly providerId?: string;
  readonly apiKey?: string;
  readonly modelId?: string;
  readonly managedEndpoint?: ManagedEndpointResolver;
}

export interface LocalGemmaOptions {
  readonly enabled?: boolean;
  readonly modelPath?: string;
  readonly workerPool?: WorkerPoolSubsystem | (() => WorkerPoolSubsystem | undefined);
  readonly gpuLayers?: number;
}

/** What a local Gemma model needs to run. */
export interface LocalGemmaConfig {
  /** The real path of a file that has been checked. */
  readonly modelPath: string;
  readonly modelId: string;
  readonly workerPool: WorkerPoolSubsystem | (() => WorkerPoolSubsystem | undefined);
  readonly gpuLayers?: number;
}
