import { parseRecord } from "../../../../../shared/values.ts";

export interface DatastoreDirEntry {
  /** A datastore's folder is named by its GUID. */
  readonly name: string;
  readonly type: "file" | "directory";
  /** Milliseconds since the Unix epoch. */
  readonly modifiedAt: number;
}

/** As the event store has recorded it. */
export interface DeleteOperation {
  readonly correlation: string;
  readonly status: string;
  readonly data: string | null;
}

export interface StaleDeleteOperation {
  readonly correlation: string;
  readonly datastoreId: number;
  readonly datastoreGuid: string;
  readonly datastoreName: string | null;
}

/** Whatever makes a folder before its datastore has long done so by then. */
const MIN_ORPHAN_DIR_AGE_MS = 24 * 60 * 60_000;

/** The folders without a datastore that nobody has touched for a while. */
export function selectOrphanDatastoreDirs(
  entries: readonly DatastoreDirEntry[],
  liveGuids: ReadonlySet<string>,
  now: number,
  minOrphanDirAgeMs = MIN_ORPHAN_DIR_AGE_MS,
): string[] {
  return entries
    .filter(({ type, name }) => type === "directory" && !liveGuids.has(name))
    .filter(({ modifiedAt }) => now - modifiedAt >= minOrphanDirAgeMs)
    .map(({ name }) => name);
}

/** The deletions that still count as running although their datastore is gone. */
export function selectStaleDeleteOperations(
  operations: readonly DeleteOperation[],
  liveGuids: ReadonlySet<string>,
): StaleDeleteOperation[] {
  return operations.flatMap(({ correlation, status, data }) => {
    const { datastoreId, datastoreGuid, datastoreName } = parseDeleteOperationData(data) ?? {};
    if (status !== "running" || datastoreId == null || datastoreGuid == null) return [];
    if (liveGuids.has(datastoreGuid)) return [];
    return [{ correlation, datastoreId, datastoreGuid, datastoreName: datastoreName ?? null }];
  });
}

export function selectOrphanVectorDatastoreIds(
  guids: readonly string[],
  liveGuids: ReadonlySet<string>,
): string[] {
  return guids.filter((guid) => !liveGuids.has(guid));
}

export function parseDeleteOperationData(data: string | null) {
  const record = parseRecord(data);
  if (!record) return null;
  const { datastoreId, datastoreGuid, datastoreName } = record;
  return {
    datastoreId: typeof datastoreId === "number" ? datastoreId : null,
    datastoreGuid: typeof datastoreGuid === "string" ? datastoreGuid : null,
    datastoreName: typeof datastoreName === "string" ? datastoreName : null,
  };
}
