import { basename } from "node:path";

/**
 * The application's own databases that hold words of conversations, or names of vaults: what is deleted there must not stay
 * in the files.
 */
export const OVERWRITTEN_DATABASES: readonly string[] = [
  "memory.db",
  "jobs.db",
  "eventstore.db",
  "agent-receipts.db",
  "agent-workspace.db",
  "actors.db",
];

export const isOverwritten = (path: string): boolean => OVERWRITTEN_DATABASES.includes(basename(path));
