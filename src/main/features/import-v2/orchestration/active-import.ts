import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import type { ImportStatistics } from "../../../../../shared/imports/import-statistics.ts";
import type { WritePriority } from "../../../services/vault/write-gate/vault-commit-gate.ts";
import type { CancellationToken } from "../framework/cancellation-token.ts";
import type { CommitRace } from "../pipeline/commit-race.ts";
import type { ImportWorkerSuccess } from "../pipeline/import-worker-result.ts";

/** An import that waits or runs. */
export interface ActiveImport {
  readonly importId: string;
  /** Ties all events of the import together. */
  readonly correlationId: string;
  /** Names its vault. One that joins another import learns of its datastore when its turn has come. */
  input: ImportInput & { readonly vaultId: string };
  readonly startedAt: number;
  readonly cancellationToken: CancellationToken;
  readonly commitRace: CommitRace;
  readonly queueMetadata: ImportQueueTimes;
  readonly beforeWork?: BeforeWork | undefined;
  currentStage: string;
  /** 0 to 100 of the stage. */
  progress: number;
  failed: boolean;
  /** To unlock a key. It may take hours, and holds up nobody. */
  waitsForUser: boolean;
  partialStatistics: ImportStatistics | null;
  result: ImportWorkerSuccess | null;
}

/** For what must be known should the application not survive the import, which waits for it. */
export type BeforeWork = (importId: string) => Promise<void>;

/** When each step before the work itself happened, in milliseconds since the epoch. */
export interface ImportQueueTimes {
  readonly priorityTier: WritePriority;
  queuedAt?: number;
  dequeuedAt?: number;
  gateRequestedAt?: number;
  gateAcquiredAt?: number;
}
