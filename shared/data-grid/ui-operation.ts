import type { ExportShortfall } from "../exports/export-shortfall.ts";
import type { PlannedDeletion } from "../imports/deletion-consent.ts";

/** What the application did or is doing, such as an import. */
export interface UiOperation {
  readonly _id: string;
  readonly operationType: string;
  /** "running" until it ends. */
  readonly status: string;
  /** One line for people. */
  readonly summary: string | null;
  readonly startedAt: Date | null;
  readonly completedAt: Date | null;
  /** Milliseconds. */
  readonly duration: number | null;
  readonly vaultId: string | null;
  readonly actor: string | null;
  readonly interface: string | null;
  readonly eventCount: number;
  readonly datastoreId: number | null;
  readonly datastoreGuid: string | null;
  readonly datastoreName: string | null;
  /** Of imports: the kind of their source. */
  readonly datasourceName: string | null;
  /** Of imports: whether the inbox has asked for it. */
  readonly inboxDispatched: boolean;
  readonly canOpenInDataPreview: boolean;
  /** Why a failed operation didn't end by itself. */
  readonly reason: "interrupted" | null;
  /** What is kept of why an import failed: no more than quotes nothing of its source. */
  readonly failure: {
    readonly code: string | null;
    readonly explanation: string | null;
    /** What it would have taken out, when it was refused for that. */
    readonly deletion: PlannedDeletion | null;
  } | null;
  /** Of exports: whether only some entries of the source were chosen. */
  readonly isPartial: boolean;
  /** Of exports that have ended. */
  readonly shortfall: ExportShortfall | null;
  /** Whether an interrupted operation won't be tried again. */
  readonly retryExhausted: boolean | null;
}
