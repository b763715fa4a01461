import { useReadableDatastores } from "../queries/datastores.ts";
import { nameEntries } from "../sources/datasource-kinds.ts";

/** What the entries of the vault are called: "conversation", "conversations", as long as all are of one kind. */
export function useEntryName(): readonly [one: string, many: string] {
  const filled = useReadableDatastores().data?.filter(({ blockCount }) => blockCount > 0) ?? [];
  return nameEntries(filled.map(({ datasourceName }) => datasourceName));
}
