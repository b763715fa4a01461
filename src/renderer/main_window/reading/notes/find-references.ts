/*
 * Finds the blocks that name a page as a link, an attribute or a tag. Each form has its own
 * search, and since a search is looser than the outline's syntax, refersTo checks every hit again.
 * A second round of reading fetches the pages of the blocks for their titles.
 */
import type { UiBlock } from "../../../../../shared/data-grid/ui-block.ts";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import type { AnnotatedText } from "../../../../../shared/reading/annotated-text.ts";
import { readListedText } from "../../../../../shared/reading/read-listed-text.ts";
import type { ContentScope } from "../../content/content-scope.ts";
import { queryRows, type RowQuery } from "../../queries/query-rows.ts";
import { refersTo } from "./refers-to.ts";

export interface PageReference {
  readonly block: UiBlock;
  readonly text: AnnotatedText;
  /** Of the page on which the block stands. */
  readonly title: string;
}

/**
 * Holds for each search by itself, so three forms can bring up to 300 hits before any are dropped.
 */
const MOST_PER_FORM = 100;
/** A tag of one letter would be too short for the index. */
const MIN_TAG_CHARACTERS = 2;

/** The blocks of an outline that name a page, newest first. */
export async function findReferences(
  { vaultId, datastoreId }: ContentScope,
  { id, name }: { readonly id: number; readonly name: string },
): Promise<readonly PageReference[]> {
  const read = async (filters: readonly UiFilter[]) => {
    const request: RowQuery<"blocks"> = {
      database: vaultId,
      entity: "blocks",
      filters: [{ field: "datastoreId", operator: "eq", value: datastoreId }, ...filters],
      sorts: [{ field: "editedTime", direction: "desc" }],
      pagination: { limit: MOST_PER_FORM, offset: 0 },
    };
    return (await queryRows(request)).data;
  };
  const tag = `#${name}`;
  // Asks refersTo whether “#name” would be read as a tag of exactly this name. If not, no block
  // could pass the later check by it, and the search is spared.
  const isTag = name.length >= MIN_TAG_CHARACTERS && refersTo(tag, name);
  const forms = [`[[${name}]]`, `${name}::`, ...(isTag ? [tag] : [])];
  const found = await Promise.all(
    forms.map((form) => read([{ field: "content", operator: "contains", value: form }])),
  );
  // Keyed by number, as a block that uses two forms is found twice. Blocks of the page itself are
  // left out.
  const blocks = new Map(
    found
      .flat()
      .filter(({ content, rootId }) => rootId !== id && refersTo(content, name))
      .map((block) => [block._id, block]),
  );
  const pageIds = [...new Set(Array.from(blocks.values(), ({ rootId }) => rootId))];
  const pages = pageIds.length > 0 ? await read([{ field: "_id", operator: "in", value: pageIds }]) : [];
  const titles = new Map(pages.map((page) => [page._id, page.content]));
  // Each search came sorted, but joined they are not: times 9, 3 from one form and 7 from another
  // must become 9, 7, 3. A block whose page wasn't found shows its own content as the title.
  return [...blocks.values()]
    .sort((one, other) => Number(other.editedTime) - Number(one.editedTime))
    .map((block) => ({
      block,
      text: readListedText(block),
      title: titles.get(block.rootId ?? block._id) ?? block.content,
    }));
}
