import { formatCount } from "../formats/numbers.ts";
import type { ChosenEntries } from "../reading/chosen-entries.ts";
import { type Hit, withoutRepetitions } from "./hits.ts";
import { findPage, type HitPage, type Search } from "./search-vault.ts";

const VIEW = "search-gathered";
const PAGE = 1000;
/** Beyond it, nobody means all of them. */
const MOST_FINDS = 20_000;

/** All that a search has found, also what the list doesn't show yet. `hits` are those that it has of the pages so far. */
export function foundEntries(
  database: string,
  search: Search,
  { hits, pages }: { readonly hits: readonly Hit[]; readonly pages: readonly HitPage[] },
): ChosenEntries {
  const readAll = async () => {
    const found = [...hits];
    const { signal } = new AbortController();
    for (let from = pages.at(-1)?.next; from && found.length < MOST_FINDS; ) {
      const page = await findPage(database, search, { view: VIEW, limit: PAGE, from, signal });
      found.push(...page.hits);
      from = page.next;
    }
    return withoutRepetitions(found.slice(0, MOST_FINDS));
  };
  const isCut = pages.some(({ totalCount }) => totalCount > MOST_FINDS);
  return {
    what: isCut ? `the first ${formatCount(MOST_FINDS)} finds` : "all that was found",
    readBlockIds: async () => (await readAll()).map(({ _id }) => _id),
    readBlocks: readAll,
  };
}
