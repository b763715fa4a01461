import { useReadableDatastores } from "../queries/datastores.ts";
import { nameAllEntries } from "../sources/describe-entries.ts";
import { useEntryCounts } from "../sources/entry-counts.ts";

/** What the entries of the vault are called: "conversation", "conversations", as long as all are of one kind. */
export function useEntryName(): readonly [one: string, many: string] {
  const filled = useReadableDatastores().data?.filter(({ blockCount }) => blockCount > 0) ?? [];
  return nameAllEntries(filled, useEntryCounts());
}
