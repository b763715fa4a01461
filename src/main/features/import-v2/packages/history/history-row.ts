import type { Verdict } from "./verification-marker.ts";

export type HistoryEventType = "import" | "update" | "delete" | "reparse" | "rewind";

/** "live": the newest state, or one that only its snapshot holds as far as is known. */
export type RetentionTier = "live" | "reconstructible" | "legacy" | "pruned";

/** One event of a datastore. Times are milliseconds since the epoch. */
export interface HistoryRow {
  /** The newest event has the highest. */
  readonly eventId: number;
  readonly eventGuid: string;
  readonly eventType: HistoryEventType;
  readonly ctime: number;
  /** The number of the event's package; null for an event without one. */
  readonly eventSequence: number | null;
  readonly hasPackage: boolean;
  readonly eventPackagePath: string | null;
  readonly addedBlocks: number;
  readonly changedBlocks: number;
  readonly deletedBlocks: number;
  readonly reparsedBlocks: number;
  readonly grade: string | null;
  readonly durationMs: number | null;
  readonly operationStatus: string | null;
  readonly verdict: Verdict | null;
  readonly verified: boolean;
  readonly verifiedAt: number | null;
  readonly verifierVersion: string | null;
  /** Whether nothing has happened to the datastore since the verdict. */
  readonly verdictFresh: boolean;
  readonly previousSequence: number | null;
  readonly reconstructible: boolean;
  readonly retentionTier: RetentionTier;
}

export interface HistoryPage {
  /** The newest come first. */
  readonly rows: readonly HistoryRow[];
  readonly hasMore: boolean;
  readonly nextCursor?: string;
}
