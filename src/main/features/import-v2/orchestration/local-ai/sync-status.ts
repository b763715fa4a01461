/*
 * Turns the text that a datastore's metadata holds about its last Local AI sync into one typed
 * status. The guid in the request is looked up for the datastore's row id, and that id is what the
 * metadata is read by. The builder knows no more than a function from key to text, so the idle
 * answer comes out of the same code, with a reader that finds nothing.
 */
import {
  LocalAiDatastoreRequestSchema,
  type LocalAiSyncStatus,
} from "../../../../../../shared/imports/local-ai.ts";
import type { NamedLogger } from "../../../../core/logging/named-logger.ts";
import { DatabaseAPIError } from "../../../../database/database-errors.ts";
import { openUserVault } from "../../../../database/vault/open-user-vault.ts";
import { createQueryBuilderDatastoreMetadataKv } from "../../../../services/datastore/datastore-metadata-kv.ts";
import { LocalAiSyncMetadataKeys as Keys } from "../../plugins/local-ai/sync/sync-metadata-keys.ts";

type ReadValue = (key: string) => string | null;

/**
 * Built while the module loads, which works because the function declarations below are hoisted.
 * Callers share this one object, so none may change it.
 */
const IDLE = buildLocalAiSyncStatusResponse(() => null);

/** How the last synchronisation of a datastore went. Never fails: what is unknown was never synchronised. */
export async function getLocalAiSyncStatus(
  request: unknown,
  logger: NamedLogger,
): Promise<LocalAiSyncStatus> {
  try {
    const { datastoreId: guid } = LocalAiDatastoreRequestSchema.parse(request);
    const vault = (await openUserVault()).connect();
    const datastore = vault.get<{ id: number }>("SELECT _id AS id FROM datastore WHERE guid = ?", guid);
    if (!datastore) return IDLE;
    const metadata = createQueryBuilderDatastoreMetadataKv(vault);
    return buildLocalAiSyncStatusResponse((key) => metadata.read(datastore.id, key));
  } catch (error) {
    // Having no vault open goes unlogged. Other errors are logged, also a request that the schema
    // refuses.
    const isWithoutVault = error instanceof DatabaseAPIError && error.code === "NO_ACTIVE_VAULT";
    if (!isWithoutVault) logger.error("Failed to read Local AI sync status", { error });
    return IDLE;
  }
}

export function buildLocalAiSyncStatusResponse(read: ReadValue): LocalAiSyncStatus {
  // An absent value becomes "", which parses to NaN and so to null below.
  const lastSyncAt = Number.parseInt(read(Keys.lastSyncAt) ?? "", 10);
  const status = read(Keys.lastSyncStatus);
  const mode = read(Keys.lastSyncMode);
  return {
    lastSyncAt: Number.isNaN(lastSyncAt) ? null : lastSyncAt,
    lastSyncStatus: status === "succeeded" || status === "failed" ? status : "idle",
    changedCount: toCount(read(Keys.lastSyncChangedCount)),
    skippedCount: toCount(read(Keys.lastSyncSkippedCount)),
    failedCount: toCount(read(Keys.lastSyncFailedCount)),
    mode: mode === "watcher" || mode === "fallback" ? mode : null,
    hasV1Snapshot: read(Keys.lastSyncHasV1Snapshot) === "true",
  };
}

function toCount(text: string | null): number {
  // Digits only: "12" gives 12, while "-1", "1.5" and null give 0.
  return /^\d+$/.test(text ?? "") ? Number(text) : 0;
}
