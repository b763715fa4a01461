/*
 * Translates between the parameters of a route and what the table shows. On the way in, the texts
 * for sorting, conditions, rows and grouping become checked values, together with one list of
 * filters that also takes in the words and times of the route. On the way out, sorts and
 * conditions are written back as text through `changeView`. Nothing is stored here, so the route
 * alone decides what the table shows.
 */
import type { UiFilter, UiSort } from "../../../../../../shared/data-grid/ui-records.ts";
import { WITHOUT_FOLDERS } from "../block-rows.ts";
import { type BrowseRoute, changeView, toTimeFilters, toWordFilters } from "../browse-route.ts";
import type { TimeField } from "../month-marks.ts";
import { BLOCK_COLUMNS, GROUP_FIELDS } from "./block-columns.ts";
import { type Condition, parseConditions, toFilters } from "./conditions.ts";

/** What the fragment says about the table. */
export interface TableRoute {
  readonly sorts: readonly UiSort[];
  readonly conditions: readonly Condition[];
  /** Rather than all blocks. */
  readonly isEntriesOnly: boolean;
  readonly groupField: string | undefined;
  readonly filters: readonly UiFilter[];
}

const NEWEST_FIRST: readonly UiSort[] = [{ field: "editedTime", direction: "desc" }];

/**
 * `Object.hasOwn` lets through only names that are keys of `GROUP_FIELDS` themselves: "toString"
 * in the fragment gives no grouping, although every plain object inherits it.
 */
export function readTableRoute(route: BrowseRoute, ownTime: TimeField): TableRoute {
  const { params, datastoreId, isAll } = route;
  const conditions = parseConditions(params.where);
  // Anything but "all" counts as entries only, and so does a missing parameter.
  const isEntriesOnly = params.rows !== "all";
  return {
    sorts: parseSorts(params.sort),
    conditions,
    isEntriesOnly,
    groupField:
      params.group !== undefined && Object.hasOwn(GROUP_FIELDS, params.group) ? params.group : undefined,
    filters: [
      WITHOUT_FOLDERS,
      ...(isAll ? [] : [{ field: "datastoreId", operator: "eq", value: datastoreId }]),
      ...(isEntriesOnly
        ? [{ field: "isEntry", operator: "eq", value: true }, ...toWordFilters(route)]
        : toTextFilters(route)),
      ...toTimeFilters(route, ownTime),
      ...conditions.flatMap(toFilters),
    ],
  };
}

export function setSorts(route: BrowseRoute, sorts: readonly UiSort[]): void {
  changeView(route, { sort: sorts.map(({ field, direction }) => `${field}.${direction}`).join(",") });
}

export function setConditions(route: BrowseRoute, conditions: readonly Condition[]): void {
  changeView(route, { where: conditions.length > 0 ? JSON.stringify(conditions) : undefined });
}

/** Whoever looks through the parts of entries wants to see in which of them a text stands. */
const toTextFilters = ({ filter }: BrowseRoute): UiFilter[] =>
  filter.trim() ? [{ field: "content", operator: "contains", value: filter.trim() }] : [];

/** "editedTime.desc,content.asc". */
function parseSorts(text = ""): readonly UiSort[] {
  // Unknown or unsortable fields are dropped without an error, and any direction but "asc" becomes
  // "desc": "editedTime,nothing.asc" leaves editedTime, descending, if that column is sortable.
  const sorts = text.split(",").flatMap((part): UiSort[] => {
    const [field = "", direction] = part.split(".");
    const isSortable = BLOCK_COLUMNS.some((column) => column.id === field && column.isSortable);
    return isSortable ? [{ field, direction: direction === "asc" ? "asc" : "desc" }] : [];
  });
  return sorts.length > 0 ? sorts : NEWEST_FIRST;
}
