import type { ChosenEntries } from "../reading/chosen-entries.ts";
import { type Hit, withoutRepetitions } from "./hits.ts";
import { findPage, type HitPage, type Search } from "./search-vault.ts";

const VIEW = "search-gathered";
const PAGE = 200;
/** Beyond it, nobody means all of them. */
const MOST_MATCHES = 2000;

/** All that a search has found, also what the list doesn't show yet. `hits` are those that it has so far. */
export function foundEntries(
  database: string,
  search: Search,
  { hits, last }: { readonly hits: readonly Hit[]; readonly last: HitPage | undefined },
): ChosenEntries {
  const readAll = async () => {
    const all = [...hits];
    const { signal } = new AbortController();
    for (let from = last?.next; from && all.length < MOST_MATCHES; ) {
      const page = await findPage(database, search, { view: VIEW, limit: PAGE, from, signal });
      all.push(...page.hits);
      from = page.next;
    }
    return withoutRepetitions(all);
  };
  return {
    what: "all that was found",
    readUids: async () => (await readAll()).map(({ sourceUid }) => sourceUid),
    readBlockIds: async () => (await readAll()).map(({ _id }) => _id),
  };
}
