/** What others need of the subsystem that imports the user's records. */
export interface ImportV2Subsystem {
  /** Whether an import, update or reparse of the vault runs in this process. */
  isImportingInto(vaultId: string): boolean;
  /** Settles what a sleep of the machine has suspended. */
  flushSuspendedOnQuit(): void;
}
