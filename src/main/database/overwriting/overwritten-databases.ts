/**
 * Those of the application's own databases that hold words of conversations and searches, or names of vaults: once these
 * are deleted, nothing of them may stay in the files.
 */
export const OVERWRITTEN_DATABASES: readonly string[] = [
  "memory.db",
  "jobs.db",
  "eventstore.db",
  "agent-receipts.db",
  "agent-workspace.db",
  "actors.db",
  "session.db",
];

/** All of them. */
export const OWN_DATABASES: readonly string[] = [...OVERWRITTEN_DATABASES, "secrets.db", "settings.db"];
