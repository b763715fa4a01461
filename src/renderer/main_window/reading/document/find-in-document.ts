import type { DataGridQueryResponse } from "../../../../../shared/data-grid/data-grid-requests.ts";
import type { UiBlock } from "../../../../../shared/data-grid/ui-block.ts";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import { queryRows, type RowQuery } from "../../queries/query-rows.ts";

export interface FoundBlock {
  readonly id: number;
  /** Orders the blocks of a document as they are read. */
  readonly key: string;
  readonly block: UiBlock;
}

export interface FoundBlocks {
  readonly blocks: readonly FoundBlock[];
  /** There are more than are listed. */
  readonly isCut: boolean;
}

type Placed = Pick<UiBlock, "_id" | "container" | "sequence">;

/** No more are given at once. */
const PAGE_SIZE = 1000;
const SORT_KEY_DIGITS = 10;

/** The blocks of a document in which a search finds the text as one phrase, from top to bottom. */
export async function findInDocument(database: string, rootId: number, text: string): Promise<FoundBlocks> {
  const filter = { field: "phrase", operator: "contains", value: text };
  const { blocks, isCut } = await findBlocks(database, rootId, filter, { view: "document-find" });
  const containers = new Set(blocks.map(({ block }) => block.container));
  // A turn says the same as its first block.
  return { blocks: blocks.filter(({ id, block }) => !(isTurn(block) && containers.has(id))), isCut };
}

/** From top to bottom. */
export async function findBlocks(
  database: string,
  rootId: number,
  filter: UiFilter,
  { view, pages = 1 }: { readonly view?: string; readonly pages?: number } = {},
): Promise<FoundBlocks> {
  const filters = [{ field: "within", operator: "eq", value: rootId }, filter];
  const data: UiBlock[] = [];
  let hasMore = true;
  for (let page = 0; page < pages && hasMore; page += 1) {
    const found = await query(database, view, filters, page);
    data.push(...found.data);
    hasMore = found.hasMore;
  }
  const around = await loadAround(database, data, rootId);
  const blocks = data.flatMap((block) => {
    const key = keyOf(block, around, rootId);
    return key === null ? [] : { id: block._id, key, block };
  });
  return { blocks: blocks.sort((one, other) => (one.key < other.key ? -1 : 1)), isCut: hasMore };
}

/** All that leads from the root to these blocks. */
async function loadAround(
  database: string,
  blocks: readonly UiBlock[],
  rootId: number,
): Promise<ReadonlyMap<number, Placed>> {
  const known = new Map<number, Placed>();
  let below: readonly UiBlock[] = blocks;
  while (below.length > 0) {
    for (const block of below) known.set(block._id, block);
    const missing = below
      .filter(({ _id }) => _id !== rootId)
      .flatMap(({ container }) => (container === null || known.has(container) ? [] : container));
    if (missing.length === 0) break;
    const ids = [...new Set(missing)];
    below = (await query(database, undefined, [{ field: "_id", operator: "in", value: ids }])).data;
  }
  return known;
}

function keyOf({ _id }: Placed, around: ReadonlyMap<number, Placed>, rootId: number): string | null {
  const line: string[] = [];
  let id: number | null = _id;
  // Damaged data may lead in a circle.
  while (id !== null && line.length <= around.size) {
    const block = around.get(id);
    if (!block) return null;
    line.unshift(sortKey(block));
    if (id === rootId) return line.join("/");
    id = block.container;
  }
  return null;
}

/** As the main part writes it in `sort_path`. */
function sortKey({ sequence, _id }: Placed): string {
  return [sequence, _id].map((part) => String(part).padStart(SORT_KEY_DIGITS, "0")).join(":");
}

const isTurn = ({ metadata }: UiBlock): boolean => metadata.entity !== undefined;

function query(
  database: string,
  view: string | undefined,
  filters: readonly UiFilter[],
  page = 0,
): Promise<DataGridQueryResponse<UiBlock>> {
  const request: RowQuery<"blocks"> = {
    database,
    view,
    filters,
    entity: "blocks",
    sorts: [{ field: "createdTime", direction: "asc" }],
    pagination: { limit: PAGE_SIZE, offset: page * PAGE_SIZE },
  };
  return queryRows(request);
}
