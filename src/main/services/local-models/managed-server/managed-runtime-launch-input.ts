/** A build of the model server's program. */
export interface ManagedRuntimeArtifact {
  readonly id: string;
  readonly version: string;
  /** What it computes with. */
  readonly backend: string;
  /** Options of its command line that it knows, such as "--api-key". */
  readonly supportedFlags: readonly string[];
}

/** What came of checking the program before it may run. */
export type ManagedRuntimeVerification =
  | { readonly ok: true; readonly executablePath: string; readonly sha256: string }
  | { readonly ok: false; readonly artifactId: string; readonly reason: string };

export interface ManagedRuntimeResourcePolicy {
  /** The name under which the server lists the model. */
  readonly selectedModelId: string;
  readonly modelPath: string;
  readonly modelClass: string;
  readonly artifactBackend: string;
  readonly contextTokens: number;
  readonly maxOutputTokens: number;
  readonly parallelSlots: number;
  readonly queueDepth: number;
  readonly queueWaitTimeoutMs: number;
  readonly requestTimeoutMs: number;
  readonly streamIdleTimeoutMs?: number | undefined;
  readonly modelLoadTimeoutMs: number;
  /** Further arguments of the server, in this order. */
  readonly backendArgs: readonly string[];
  readonly capabilities: readonly string[];
  readonly overridesApplied: unknown;
  readonly warnings: unknown;
}

export interface ManagedRuntimeLaunchInput {
  readonly artifact: ManagedRuntimeArtifact;
  readonly verification: ManagedRuntimeVerification;
  readonly policy: ManagedRuntimeResourcePolicy;
  readonly readinessTimeoutMs?: number | undefined;
  /** How long the server may take to stop before it is killed. */
  readonly shutdownTimeoutMs?: number | undefined;
}
