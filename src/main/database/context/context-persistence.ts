import type { ExecutionContextState } from "./execution-context-state.ts";

/** Where execution contexts keep their state and their credentials. */
export interface ContextPersistence {
  loadExecutionContext(id: string): ExecutionContextState | undefined;
  saveExecutionContext(state: ExecutionContextState): void;
  getCredential(contextId: string, key: string): string | undefined;
  setCredential(contextId: string, key: string, value: string): void;
  removeCredential(contextId: string, key: string): void;
  listCredentialKeys(contextId: string): string[];
}

export interface ContextStorageStats {
  readonly contextCount: number;
  /** Characters of all stored states together. */
  readonly totalSize: number;
  /** Credentials of all contexts together. */
  readonly credentialCount: number;
}
