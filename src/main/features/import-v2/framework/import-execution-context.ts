import type { ImportSource } from "../../../../../shared/imports/import-input.ts";
import type { WorkerExecutionContext } from "../../../filesystem/worker/worker-execution-context.ts";

/** Who runs an import and what it may touch. */
export interface ImportExecutionContext extends WorkerExecutionContext {
  /** Secrets of a remote plugin by their kind, such as "api-key". Never log them. */
  readonly resolvedCredentials?: Readonly<Record<string, string>>;
  /** What somebody has asked for, which may have been unpacked for the import. */
  readonly givenSource?: ImportSource;
}
