/** What a worker task may touch: plain data that comes with the task. All paths are physical. */
export interface WorkerExecutionContext {
  readonly userId: string;
  /** The one vault that the worker may address. */
  readonly vaultId: string;
  readonly vaultPath: string;
  readonly readablePaths: readonly string[];
  readonly writablePaths: readonly string[];
  readonly dbPath: string;
  readonly tempDir: string;
  /** Empty when the task has none. */
  readonly importSourcePath: string;
  /** Empty when the task has none. */
  readonly externalResourcesPath: string;
}
