/*
 * Lists the entries that answers cite, under the name of the source each is from. The entries come
 * in counted and sorted; useCitedBlocks then looks up their blocks in the current vault, which
 * decides both the heading and whether a row has a menu. An entry whose block isn't found stays in
 * the list, under a heading of its own.
 */
import { keepPreviousData, useQuery } from "@tanstack/react-query";
import { BookOpenText } from "lucide-react";
import type { UiBlock } from "../../../../../shared/data-grid/ui-block.ts";
import { nameSource } from "../../../../../shared/reading/name-source.ts";
import { countOf } from "../../formats/numbers.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { queryRows, type RowQuery } from "../../queries/query-rows.ts";
import { useVault } from "../../queries/vault-context.ts";
import { entryMenu } from "../../reading/entry-menu.ts";
import { openResource } from "../../routing/open-resource.ts";
import type { CitedEntry } from "./list-cited.ts";
import { SideRow } from "./side-row.tsx";
import { SideSection } from "./side-section.tsx";

const ELSEWHERE = "Not in the vault any more";

/** The entries that the answers rest on, by the source that they are from. */
export function CitedSources({ entries }: { readonly entries: readonly CitedEntry[] }) {
  const blocks = useCitedBlocks(entries);
  // No blocks means that they haven't come yet. Without this check, each entry would stand under
  // ELSEWHERE until they do.
  if (entries.length === 0 || !blocks) return null;
  // Groups keep the order in which their first entry turns up. As the entries come the most used
  // first, entries from A, B and A give A with two, then B with one.
  const bySource = Map.groupBy(entries, ({ blockId }) => {
    const block = blocks.get(blockId);
    return block ? nameSource(block.datastoreName) : ELSEWHERE;
  });
  return (
    <SideSection title="What the answers rest on">
      {[...bySource].map(([source, found]) => (
        <div key={source} className="not-first:mt-3">
          <h4 dir="auto" className="truncate font-medium">
            {source}
          </h4>
          <ul>
            {found.map(({ title, blockId, answerCount }) => (
              <SideRow
                key={blockId}
                icon={BookOpenText}
                name={title}
                note={answerCount > 1 && countOf(answerCount, "answer")}
                onOpen={() => void openResource(`kestrune://block/${blockId}`)}
                menu={blocks.has(blockId) ? entryMenu(blocks.get(blockId)) : undefined}
              />
            ))}
          </ul>
        </div>
      ))}
    </SideSection>
  );
}

/** Those that are still there, once they have come. */
function useCitedBlocks(entries: readonly CitedEntry[]): ReadonlyMap<string, UiBlock> | undefined {
  const { id: database } = useVault();
  // An entry's blockId is text, while the filter below takes numbers. "12" becomes 12; "abc"
  // becomes NaN and is dropped.
  const ids = entries.map(({ blockId }) => Number(blockId)).filter(Number.isInteger);
  // The ids are part of the key, so a newly cited entry leads to a new request. Until that is
  // answered, the earlier blocks stay in place and the section doesn't vanish.
  const { data: blocks } = useQuery({
    queryKey: [QueryFamily.CONTENT, database, "blocks", "cited", ids],
    queryFn: async () => {
      const filters = [{ field: "_id", operator: "in", value: ids }];
      // Leaves room for one row for each id, so a default page size can't cut the list short.
      const pagination = { limit: ids.length, offset: 0 };
      const request: RowQuery<"blocks"> = { database, entity: "blocks", filters, sorts: [], pagination };
      return (await queryRows(request)).data;
    },
    enabled: ids.length > 0,
    placeholderData: keepPreviousData,
  });
  // Keyed by text again, because a Map tells "12" from 12 and the entries look their blocks up by
  // text.
  return blocks && new Map(blocks.map((block) => [String(block._id), block]));
}
