import { useQuery } from "@tanstack/react-query";
import { QueryFamily } from "../../queries/query-family.ts";
import { useVault } from "../../queries/vault-context.ts";
import { textOf } from "../../search/hits.ts";
import { searchVault } from "../../search/search-vault.ts";

const READ = 12;
const EXAMPLES = 3;

/** How much a search finds, and in which documents, the best first. */
export function useMatches(text: string, isEnabled = true) {
  const { id: database } = useVault();
  return useQuery({
    queryKey: [QueryFamily.CONTENT, database, "matches", text],
    queryFn: async ({ signal }) => {
      const page = { view: `matches ${text}`, limit: READ, offset: 0, signal };
      const { hits, totalCount, isAnyWord } = await searchVault(database, { text }, page);
      const titles = new Set(hits.map(({ document }) => textOf(document.title)));
      return isAnyWord
        ? { count: 0, titles: [] }
        : { count: totalCount, titles: [...titles].slice(0, EXAMPLES) };
    },
    enabled: isEnabled,
  });
}
