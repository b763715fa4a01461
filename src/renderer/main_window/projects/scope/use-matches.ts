/*
 * Counts what a search finds in the sources that an assistant may read, and names a few of the
 * documents. The readable sources are narrowed by what is closed to the assistant, and those left
 * become the filter of the search. Nothing is searched before both are known.
 */
import { useQuery } from "@tanstack/react-query";
import { useReadableDatastores } from "../../queries/datastores.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { useVault } from "../../queries/vault-context.ts";
import { textOf } from "../../search/hits.ts";
import { findPage } from "../../search/search-vault.ts";
import { mayAssistantRead, useClosedToAssistant } from "../../sources/ai-access.ts";

/**
 * More hits are read than titles are shown, because several hits can share one title.
 */
const READ = 12;
const EXAMPLES = 3;

interface Matches {
  readonly count: number;
  readonly titles: readonly string[];
}

const NO_MATCHES: Matches = { count: 0, titles: [] };

/** How much a search finds that an assistant may read, and in which documents, the best first. */
export function useMatches(text: string, isEnabled = true) {
  const { id: database } = useVault();
  const { data: sources } = useReadableDatastores();
  const closed = useClosedToAssistant();
  const open = closed && sources?.filter((source) => mayAssistantRead(source, closed));
  // All of them are searched fastest without their names.
  const isNothingOpen = open?.length === 0;
  // An empty list means no filter. With three of five sources open it holds three ids, with all
  // five open none. It is empty as well when nothing is open, so `isNothingOpen` has to be asked
  // before searching.
  const datastoreIds = open && open.length < sources!.length ? open.map(({ _id }) => _id) : [];
  return useQuery({
    queryKey: [QueryFamily.CONTENT, database, "matches", text, isNothingOpen, datastoreIds],
    queryFn: async ({ signal }): Promise<Matches> => {
      if (isNothingOpen) return NO_MATCHES;
      const page = { view: `matches ${text}`, limit: READ, from: { offset: 0 }, signal };
      const search = { text, datastoreIds, isExact: true } as const;
      const { hits, totalCount } = await findPage(database, search, page);
      // A `Set` keeps the order in which titles came in, so the best stay first.
      const titles = new Set(hits.map(({ document }) => textOf(document.title)));
      return { count: totalCount, titles: [...titles].slice(0, EXAMPLES) };
    },
    enabled: isEnabled && open !== undefined,
  });
}
