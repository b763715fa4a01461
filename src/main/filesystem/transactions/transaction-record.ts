export type TransactionStatus = "active" | "committing" | "committed" | "rolling_back" | "rolled_back";

export interface TransactionOperation {
  readonly type: "write" | "delete";
  readonly path: string;
  /** What was written. */
  readonly content?: string;
  /** Missing for a file that the transaction created. */
  readonly previousContent?: string;
  /** The file that keeps the previous content. */
  readonly backupPath?: string;
}

export interface TransactionRecord {
  readonly id: string;
  readonly startTime: number;
  readonly operations: readonly TransactionOperation[];
  readonly status: TransactionStatus;
}

export interface TransactionHandle {
  readonly id: string;
  /** Records without being waited for: whoever is about to change the file records it with the manager instead. */
  addOperation(operation: {
    readonly type: "write" | "delete";
    readonly path: string;
    readonly newContent?: string;
    readonly oldContent?: string;
  }): void;
}
