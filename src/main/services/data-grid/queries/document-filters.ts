/*
 * Filters the rows of a document in memory by their bookmarks and link previews, so the rows must
 * have their preview columns before they come here. A row has to pass all filters; those on other
 * fields let everything through. Whether a bookmark is dead is worked out from its status, while
 * the other fields are read from a column and handed to the general comparison. In a tree, the
 * containers of a matching block stay too, as it would otherwise hang in the air.
 */
import { DEAD_LINK_PREVIEW_STATUSES } from "../../../../../shared/data-grid/ui-block.ts";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import type { LinkPreviewColumns } from "./document-previews.ts";

interface PlacedRow extends LinkPreviewColumns {
  readonly _id: number;
  readonly container: number | null;
}

const COLUMNS: Readonly<Record<string, keyof LinkPreviewColumns>> = {
  bookmarkUrl: "bookmark_url",
  linkPreviewStatus: "link_preview_status",
  linkPreviewFetchedAt: "link_preview_fetched_at",
  linkPreviewExpiresAt: "link_preview_expires_at",
};

/** Fields that no column of a block holds. A document can be filtered by these only. */
export function isVirtualField(field: string): boolean {
  // Asks for own keys, since a field named "constructor" would otherwise be found on the
  // prototype.
  return field === "deadBookmarkPreview" || Object.hasOwn(COLUMNS, field);
}

/** The rows that pass, with everything that leads to them, and always the root. */
export function filterTreeRowsKeepingAncestors<Row extends PlacedRow>(
  rows: readonly Row[],
  filters: readonly UiFilter[],
  rootId: number,
): Row[] {
  const containers = new Map(rows.map(({ _id, container }) => [_id, container]));
  // Starting with the root keeps it even if nothing matches, and gives the climb below a place to
  // stop.
  const kept = new Set([rootId]);
  for (const row of rows) {
    if (!matchesVirtualFilters(row, filters)) continue;
    let id: number | null | undefined = row._id;
    // Whatever leads to a kept block is already kept, so the climb can end there; this also ends
    // it where blocks contain each other. With 3 in 2 and 2 in the root 1, a match on 3 adds 3 and
    // 2 and stops at 1.
    while (typeof id === "number" && !kept.has(id)) {
      kept.add(id);
      id = containers.get(id);
    }
  }
  // Goes through the rows again, so that they keep their given order.
  return rows.filter(({ _id }) => kept.has(_id));
}

export function matchesVirtualFilters(row: LinkPreviewColumns, filters: readonly UiFilter[]): boolean {
  return filters.every((filter) => {
    if (!isVirtualField(filter.field)) return true;
    if (filter.field === "deadBookmarkPreview") return matchLinkPreviewFilter(row, filter);
    // A block without a bookmark can answer only for its URL. It passes "bookmarkUrl isNull", but
    // not "linkPreviewStatus isNull", which would otherwise let in each ordinary block.
    const isAnswerable = row.bookmark_url !== null || filter.field === "bookmarkUrl";
    return isAnswerable && matchFilterValue(readVirtualLinkField(row, filter.field), filter);
  });
}

export function readVirtualLinkField(row: LinkPreviewColumns, field: string): unknown {
  return Object.hasOwn(COLUMNS, field) ? row[COLUMNS[field]!] : undefined;
}

/** Whether a bookmark leads nowhere any more. Without a preview, nobody knows yet. */
export function matchLinkPreviewFilter(row: LinkPreviewColumns, filter: UiFilter): boolean {
  if (row.bookmark_url === null) return false;
  const isDead = DEAD_LINK_PREVIEW_STATUSES.some((status) => status === row.link_preview_status);
  switch (filter.operator) {
    case "eq":
      return isDead === Boolean(filter.value);
    case "neq":
      return isDead !== Boolean(filter.value);
    // Each bookmark counts as either dead or not, so the answer is never empty.
    case "isNull":
      return false;
    // Means the same as "eq" with true.
    case "isNotNull":
      return isDead;
    default:
      return matchFilterValue(isDead, filter);
  }
}

export function matchFilterValue(value: unknown, { operator, value: wanted }: UiFilter): boolean {
  const isEqual = (other: unknown) => toComparable(value) === toComparable(other);
  const isEmpty = value === null || value === undefined || value === "";
  switch (operator) {
    case "eq":
      return isEqual(wanted);
    case "neq":
      return !isEqual(wanted);
    case "in":
      return Array.isArray(wanted) && wanted.some(isEqual);
    case "nin":
      // Without a list nothing is excluded, so each value passes, whereas "in" without a list
      // passes none.
      return !(Array.isArray(wanted) && wanted.some(isEqual));
    case "contains":
      return toLowerText(value).includes(toLowerText(wanted));
    case "startsWith":
      return toLowerText(value).startsWith(toLowerText(wanted));
    case "endsWith":
      return toLowerText(value).endsWith(toLowerText(wanted));
    case "isNull":
      return isEmpty;
    case "isNotNull":
      return !isEmpty;
    case "gt":
      // Missing or unreadable values count as minus infinity: null is less than any date and
      // greater than none.
      return toOrdinal(value) > toOrdinal(wanted);
    case "gte":
      return toOrdinal(value) >= toOrdinal(wanted);
    case "lt":
      return toOrdinal(value) < toOrdinal(wanted);
    case "lte":
      return toOrdinal(value) <= toOrdinal(wanted);
    case "between":
      return (
        Array.isArray(wanted) &&
        wanted.length >= 2 &&
        toOrdinal(value) >= toOrdinal(wanted[0]) &&
        toOrdinal(value) <= toOrdinal(wanted[1])
      );
    default:
      return false;
  }
}

/**
 * Makes null and undefined equal and a Date equal to its milliseconds. Numbers stay numbers, so 5
 * doesn't equal "5".
 */
function toComparable(value: unknown): unknown {
  if (value instanceof Date) return value.getTime();
  if (value === null || value === undefined) return null;
  return typeof value === "number" || typeof value === "boolean" ? value : String(value);
}

function toLowerText(value: unknown): string {
  return String(value ?? "").toLocaleLowerCase();
}

function toOrdinal(value: unknown): number {
  const number =
    value instanceof Date ? value.getTime() : typeof value === "string" ? readText(value) : value;
  return typeof number === "number" && !Number.isNaN(number) ? number : Number.NEGATIVE_INFINITY;
}

/**
 * A text is tried as a date first, and as a number where no date can be read from it.
 */
function readText(text: string): number {
  const time = Date.parse(text);
  return Number.isNaN(time) ? Number(text) : time;
}
