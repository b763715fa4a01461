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
  readonly canOpenInDataPreview: boolean;
  /** Why a failed operation didn't end by itself. */
  readonly reason: "interrupted" | null;
  /** Whether an interrupted operation won't be tried again. */
  readonly retryExhausted: boolean | null;
}
