import { DataGridIpcChannel } from "../../../../../shared/channels/data-grid.ts";
import type {
  FindPositionRequest,
  QueryGroupsRequest,
  TreeChildrenRequest,
  TreeScopePositionRequest,
} from "../../../../../shared/data-grid/data-grid-requests.ts";
import type { UiBlock } from "../../../../../shared/data-grid/ui-block.ts";
import type { UiFilter, UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import type { UiTreeBlock } from "../../../../../shared/data-grid/ui-tree-block.ts";
import { ask } from "../../bridge/ask.ts";
import { digest } from "../../bridge/digest.ts";
import { queryRows, type RowQuery } from "../../queries/query-rows.ts";
import { PagedRows, type RowId, type RowSource } from "./paged-rows.ts";

export interface BlockList {
  /** The vault. */
  readonly database: string;
  readonly filters: readonly UiFilter[];
  readonly sorts: readonly UiSort[];
}

/** A block that people navigate to. */
export type Entry = UiBlock &
  Partial<Pick<UiTreeBlock, "treeHasChildren" | "treeFoundCount" | "bookmarkFolderCoverImages">>;

/**
 * Leaves out what only holds entries. What lies in it has rows of its own, and whoever takes one of these out of a selection
 * doesn't want it back with its folder.
 */
export const WITHOUT_FOLDERS: UiFilter = { field: "withoutFolders", operator: "eq", value: true };

/** Blocks that hold others can be opened. */
export function treeRows(list: BlockList, parentId: RowId | null = null): RowSource<Entry> {
  const scopeKind = parentId === null ? "top-level" : "children";
  const sorts = withUndatedLast(list.sorts);
  const scope = { ...list, sorts, entity: "blocks", scopeKind, parentIds: [parentId] } as const;
  return {
    async read(offset, limit, purpose = "") {
      const request: TreeChildrenRequest = {
        ...scope,
        pagination: { offset, limit },
        view: `browse-tree-${parentId} ${purpose}`,
      };
      const page = await ask(DataGridIpcChannel.QUERY_TREE_CHILDREN, request);
      return { rows: page.data, total: page.totalCount, chosenCount: page.foundCount };
    },
    async find(targetId) {
      const request: TreeScopePositionRequest = { ...scope, targetId, pageSize: PagedRows.PAGE };
      const place = await ask(DataGridIpcChannel.FIND_TREE_SCOPE_POSITION, request);
      return place.found ? place.offset : undefined;
    },
    below: ({ _id, treeHasChildren }) => (treeHasChildren ? treeRows(list, _id) : undefined),
    // A folder is only the way to what was found in it.
    countChosen: ({ treeFoundCount }) => treeFoundCount,
  };
}

const TITLES_OF_UNDATED: Readonly<Record<string, string>> = {
  editedTime: "titleWithoutEditedTime",
  createdTime: "titleWithoutCreatedTime",
};

/** What has no date comes last, by title. */
function withUndatedLast(sorts: readonly UiSort[]): readonly UiSort[] {
  const [first] = sorts;
  const field = first && TITLES_OF_UNDATED[first.field];
  return field ? [{ field, direction: "asc" }, ...sorts] : sorts;
}

/** All blocks that pass the filters, whatever holds them. */
export function flatRows(list: BlockList, view = "browse-table"): RowSource<UiBlock> {
  return {
    async read(offset, limit, purpose = "") {
      const request: RowQuery<"blocks"> = {
        ...list,
        entity: "blocks",
        pagination: { offset, limit },
        view: `${view} ${purpose}`,
      };
      const page = await queryRows(request);
      return { rows: page.data, total: page.totalCount };
    },
    async find(id) {
      const request: FindPositionRequest = { ...list, entity: "blocks", blockId: String(id) };
      const place = await ask(DataGridIpcChannel.FIND_POSITION, request);
      return place.found ? place.offset : undefined;
    },
  };
}

/** Stands above the blocks that share a value. */
export interface GroupRow {
  readonly _id: string;
  readonly value: unknown;
  readonly count: number;
}

export type TableRow = UiBlock | GroupRow;

export const isGroup = (row: TableRow): row is GroupRow => "count" in row;

/** The values of a field, each of which can be opened to see its blocks. */
export function groupedRows(list: BlockList, groupField: string): RowSource<TableRow> {
  const readGroups = async () => {
    const request: QueryGroupsRequest = {
      database: list.database,
      entity: "blocks",
      filters: [...list.filters],
      view: "browse-groups",
      groupField,
      groupSort: "count-desc",
    };
    const { groups } = await ask(DataGridIpcChannel.QUERY_GROUPS, request);
    return groups.map((group): GroupRow => ({ ...group, _id: digest(`${groupField}: ${group.value}`) }));
  };
  return {
    async read(offset, limit) {
      const groups = await readGroups();
      const chosenCount = groups.reduce((sum, { count }) => sum + count, 0);
      return { rows: groups.slice(offset, offset + limit), total: groups.length, chosenCount };
    },
    async find(id) {
      const place = (await readGroups()).findIndex(({ _id }) => _id === id);
      return place < 0 ? undefined : place;
    },
    below(group) {
      if (!isGroup(group)) return undefined;
      const { value, _id } = group;
      const filter =
        value === null
          ? { field: groupField, operator: "isNull" }
          : { field: groupField, operator: "eq", value };
      return flatRows({ ...list, filters: [...list.filters, filter] }, `browse-table ${_id}`);
    },
    countChosen: (row) => (isGroup(row) ? row.count : undefined),
  };
}
