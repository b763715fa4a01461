import { type UseQueryResult, useQuery } from "@tanstack/react-query";
import { DatastoreIpcChannel } from "../../../../shared/channels/datastore.ts";
import type { StorageUse } from "../../../main/services/datastore/storage/storage-records.ts";
import { ask } from "../bridge/ask.ts";
import { queryClient } from "../queries/query-client.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";

const MATTER = "storage";
/** Outside of the vault's content: what is hinted need not be measured again with each change. */
export const HINT = "space-hint";

export type MeasuredSource = StorageUse["datastores"][number];
export type MeasuredVault = Omit<StorageUse, "datastores">;
export type DeletedSource = StorageUse["deletedDatastores"][number];
export type ReplacedDatabase = StorageUse["replacedDatabases"][number];
export type Shrinking = NonNullable<StorageUse["shrinking"]>;

/** What the vault takes on the disk, or one source of it. */
export function useStorageUse(datastoreGuid?: string): UseQueryResult<StorageUse> {
  const { id: vaultId } = useVault();
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, MATTER, datastoreGuid],
    queryFn: () => fetchStorageUse(vaultId, datastoreGuid),
  });
}

export const fetchStorageUse = (vaultId: string, datastoreGuid?: string): Promise<StorageUse> =>
  ask(DatastoreIpcChannel.MEASURE_STORAGE, { vaultId, datastoreGuid });

export async function remeasure(vaultId: string): Promise<void> {
  queryClient.removeQueries({ queryKey: [HINT, vaultId] });
  await queryClient.invalidateQueries({ queryKey: [QueryFamily.CONTENT, vaultId, MATTER] });
}

export const sumBytes = (things: readonly { readonly bytes: number }[]): number =>
  things.reduce((total, { bytes }) => total + bytes, 0);

/** Not worth a person's attention. */
export const LEAST_OFFERED_BYTES = 100_000;

/** What could go of the imports that were taken back. */
export const sumUndone = ({ undone }: MeasuredSource): number =>
  (undone?.archiveBytes ?? 0) + (undone?.snapshotBytes ?? 0);

/**
 * What could go of these sources: earlier states that need the person's consent are counted apart from the others, and so
 * are the older copies of what was imported.
 */
export function sumSpare(sources: readonly MeasuredSource[]) {
  const sum = (read: (source: MeasuredSource) => number) =>
    sources.reduce((total, source) => total + read(source), 0);
  const sumStates = (needsOptIn: boolean) =>
    sum(({ snapshots }) =>
      snapshots.needsOptIn === needsOptIn ? snapshots.readyBytes + snapshots.unverifiedBytes : 0,
    );
  const spare = {
    spareBytes: sumStates(false),
    gatedBytes: sumStates(true),
    copyBytes: sum(({ spareCopyBytes }) => spareCopyBytes),
  };
  return { ...spare, allBytes: spare.spareBytes + spare.gatedBytes + spare.copyBytes };
}
