export interface WorkerDbInstrumentation {
  onStatementSpan?(span: StatementSpan): void;
  onTransactionSpan?(span: TransactionSpan): void;
  /** Names what the caller is busy with; every span carries it. */
  currentStage?(): string;
}

export type TransactionOperation = "batch" | "transaction" | "transactionSync";
export type StatementOperation = TransactionOperation | "execute" | "executeSync";

interface TimeSpan {
  stage?: string;
  startedAtEpochMs: number;
  endedAtEpochMs: number;
  /** On the monotonic clock, in milliseconds. */
  startedAt: number;
  endedAt: number;
  durationMs: number;
}

export interface TransactionSpan extends TimeSpan {
  operation: TransactionOperation;
}

export interface StatementSpan extends TimeSpan {
  operation: StatementOperation;
  sqlPreview: string;
  sqlKind: string;
  argsCount: number;
  /** Whether the statement returns rows. */
  reader: boolean;
  rowCount: number;
  changes: number;
  errorMessage?: string;
}

/** Starts the clock; the function that it gives stops it. */
export function startTimeSpan({ currentStage }: WorkerDbInstrumentation): () => TimeSpan {
  const startedAtEpochMs = Date.now();
  const startedAt = performance.now();
  return () => {
    const endedAt = performance.now();
    const durationMs = endedAt - startedAt;
    const endedAtEpochMs = startedAtEpochMs + durationMs;
    const span = { startedAtEpochMs, endedAtEpochMs, startedAt, endedAt, durationMs };
    return currentStage ? { stage: currentStage(), ...span } : span;
  };
}
