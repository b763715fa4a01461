import type { ModelInfo, ProviderType } from "../models/model-info.ts";

/** Somebody who serves language models, as the window offers them. */
export interface AgentProvider {
  readonly id: string;
  readonly type: ProviderType;
  /** The ids of its models, where they were asked for. */
  readonly models?: readonly string[];
  readonly modelInfo?: readonly ModelInfo[];
  readonly isDefault: boolean;
  /** "stored": there is a key that nobody has read yet. */
  readonly credentialState: "stored" | "runtime-ready" | "not-required";
  readonly runtimeState: "needs-secure-storage" | "ready";
  readonly requiresSecureStorageAccess: boolean;
}

export interface AgentProviders {
  readonly providers: readonly AgentProvider[];
  readonly defaultProvider?: string;
}
