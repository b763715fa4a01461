/** What others need of the subsystem that imports the user's records. */
export interface ImportV2Subsystem {
  /** Settles what a sleep of the machine has suspended. */
  flushSuspendedOnQuit(): void;
}
