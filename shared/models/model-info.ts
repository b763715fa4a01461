/** The kinds of model providers. Each one is registered under the name of its kind. */
export const PROVIDER_TYPES = [
  "openai",
  "google",
  "anthropic",
  "xai",
  "local-server",
  "ollama-cloud",
  "local-gemma",
] as const;
export type ProviderType = (typeof PROVIDER_TYPES)[number];

/** The models that Ollama lists beside its own, and runs on the internet: whatever they get leaves the computer. */
export const OLLAMA_CLOUD = "ollama-cloud" satisfies ProviderType;

/** Whether one of a provider's models may answer although nobody has chosen it. */
export const mayBePicked = (provider: string): boolean => provider !== OLLAMA_CLOUD;

/** What a caller can need of a model: text as it comes, answers that follow a schema, calls of tools. */
export const MODEL_CAPABILITIES = ["freeform", "structured", "tools"] as const;
export type ModelCapability = (typeof MODEL_CAPABILITIES)[number];

/** Which files a turn may carry to a model. */
export interface ModelFileCapabilities {
  readonly imageInput: boolean;
  readonly audioInput: boolean;
  readonly documentInput: boolean;
  readonly supportedMimeTypes: readonly string[];
  /** In bytes, for each file. */
  readonly maxFileSize: number;
  readonly maxFilesPerTurn: number;
  readonly maxAttachmentTokens: number;
  /** Files become part of the prompt, or are copied to where a program can read them. */
  readonly delivery: "prompt" | "workspace-materialized";
  /** Whether the user must have agreed that files leave the computer this way. */
  readonly requiresEgressConsent: boolean;
}

export interface ModelInfo {
  /** As the provider knows the model. */
  readonly id: string;
  readonly provider: ProviderType;
  readonly displayName: string;
  /** In tokens, as is `maxOutput`. */
  readonly contextWindow: number;
  readonly maxOutput: number;
  /** US dollars per million tokens, as is `outputCost`. Local models cost nothing. */
  readonly inputCost: number;
  readonly outputCost: number;
  readonly capabilities: readonly ModelCapability[];
  readonly fileCapabilities: ModelFileCapabilities;
  readonly priceTier: "cheap" | "standard" | "premium";
  /** Whether the model reports how many tokens it spent on reasoning. */
  readonly reasoningTokens: boolean;
  /** Whether it runs on the user's computer. A server there can have models that don't. */
  readonly local: boolean;
  /** Absent for a current model. */
  readonly lifecycle?: ModelLifecycle;
}

export const MODEL_LIFECYCLES = ["legacy"] as const;
export type ModelLifecycle = (typeof MODEL_LIFECYCLES)[number];
