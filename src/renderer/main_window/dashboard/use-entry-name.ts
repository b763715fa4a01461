import { useReadableDatastores } from "../queries/datastores.ts";
import { kindOf } from "../sources/datasource-kinds.ts";

/** What the entries of the vault are called: "conversation", "conversations", as long as all are of one kind. */
export function useEntryName(): readonly [one: string, many: string] {
  const names = useReadableDatastores()
    .data?.filter(({ blockCount }) => blockCount > 0)
    .map(({ datasourceName }) => kindOf(datasourceName).entry);
  const [first, ...others] = names ?? [];
  return first && others.every(([one]) => one === first[0]) ? first : ["entry", "entries"];
}
