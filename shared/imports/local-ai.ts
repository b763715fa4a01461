import { z } from "zod";

/** The importers of coding assistants that keep their records on the person's own machine. */
export const LOCAL_AI_PLUGIN_IDS = ["codex-local", "claude-code-local"] as const;

/** A folder in which an assistant may keep its records. */
export interface LocalAiAppHomeCandidate {
  readonly path: string;
  readonly exists: boolean;
  readonly isDirectory: boolean;
  readonly status: "missing" | "available" | "not-directory" | "error";
  readonly error?: string;
}

/** Where on this machine the records of an assistant lie. */
export interface LocalAiAppHomeDiscovery {
  readonly pluginId: string;
  readonly displayName: string;
  readonly defaultHomeDirName: string;
  /** In the order of the candidates. */
  readonly searchedRoots: readonly string[];
  readonly candidates: readonly LocalAiAppHomeCandidate[];
  readonly errors: readonly { readonly rootPath: string; readonly message: string }[];
}

/** Under which a datastore remembers how its last synchronisation went. */
export const LocalAiLastSyncKeys = {
  lastSyncAt: "localAiSync.lastSyncAt",
  lastSyncStatus: "localAiSync.lastSyncStatus",
  lastSyncChangedCount: "localAiSync.lastSyncChangedCount",
  lastSyncSkippedCount: "localAiSync.lastSyncSkippedCount",
  lastSyncFailedCount: "localAiSync.lastSyncFailedCount",
  lastSyncMode: "localAiSync.lastSyncMode",
} as const;

/** How the last synchronisation of a datastore went. */
export interface LocalAiSyncStatus {
  /** Milliseconds since the epoch. */
  readonly lastSyncAt: number | null;
  readonly lastSyncStatus: "idle" | "succeeded" | "failed";
  readonly changedCount: number;
  readonly skippedCount: number;
  readonly failedCount: number;
  readonly mode: "watcher" | "fallback" | null;
  /** An older copy of the same folder stays as it was. */
  readonly hasV1Snapshot: boolean;
}

export interface LocalAiResyncResponse {
  readonly success: boolean;
  readonly error?: string;
  readonly importId?: string;
  readonly datastoreId?: string;
}

export const LocalAiDiscoveryRequestSchema = z.object({ pluginId: z.string().min(1) });
/** The GUID of the datastore. */
export const LocalAiDatastoreRequestSchema = z.object({ datastoreId: z.string().min(1) });
