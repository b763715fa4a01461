import type { RecordCount } from "../../../../../shared/vaults/written-records.ts";

export interface RehydrationError {
  readonly datastoreGuid: string;
  readonly error: string;
}

/** What a rebuild has brought back. */
export interface RehydrationResult {
  readonly vaultId: string;
  readonly datastoresSucceeded: number;
  readonly datastoresFailed: number;
  readonly totalBlocks: number;
  readonly durationMs: number;
  readonly errors: readonly RehydrationError[];
  /** The GUIDs of the datastores that had more in the end, or something else. */
  readonly incomplete: readonly string[];
  /** What could not be read in the old database. Null where nothing could be. */
  readonly leftBehind: readonly RecordCount[] | null;
}

/** Ends a rebuild that the user has stopped. The vault is as it was before. */
export class RehydrationCancelledError extends Error {
  override readonly name = "RehydrationCancelledError";

  constructor() {
    super("Rehydration cancelled");
  }
}
