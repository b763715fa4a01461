import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import { toQuery } from "../../../../../shared/search/query-text.ts";
import { goTo, useRoute } from "../../routing/route.ts";
import { hasFindableWord } from "../../search/search-text.ts";
import type { TimeField } from "./month-marks.ts";

/** What is shown of a source, or of all of them. Only a source has something that is to be known about it. */
export type BrowseViewName = "list" | "table" | "about";

/** What the fragment says about browsing. */
export interface BrowseRoute {
  /** None: all sources. */
  readonly datastoreId: number | undefined;
  /** The document that is open. */
  readonly rootId: number | undefined;
  /** Where in it one is. */
  readonly at: number | undefined;
  /** The list goes over all sources, whatever is open. */
  readonly isAll: boolean;
  readonly view: BrowseViewName;
  /** What the listed entries hold. */
  readonly filter: string;
  /** The days from which and up to which entries are listed: "2024-03-01", or empty. */
  readonly from: string;
  readonly to: string;
  readonly params: Readonly<Record<string, string>>;
}

export function useBrowseRoute(): BrowseRoute {
  const { parts, params } = useRoute();
  const [datastoreId, rootId] = parts.slice(1).map(toId);
  return {
    datastoreId,
    rootId,
    params,
    at: params.at === undefined ? undefined : toId(params.at),
    isAll: datastoreId === undefined || params.in === "all",
    view: params.view === "table" || params.view === "about" ? params.view : "list",
    filter: params.filter ?? "",
    from: params.from ?? "",
    to: params.to ?? "",
  };
}

/** No date can be later. */
const LAST_TIME = 8.64e15;

type Params = Readonly<Record<string, string | number | undefined>>;

/** Changes what is shown of the place where one is. Typing and the like leave no steps behind. */
export function changeView(
  { datastoreId, rootId, params }: BrowseRoute,
  change: Params,
  replace = true,
): void {
  goTo(pathTo(datastoreId, rootId), { ...params, ...change }, { replace });
}

/** Opens a document beside the list as it is. */
export function openEntry({ params, filter, isAll }: BrowseRoute, datastoreId: number, id: number): void {
  goTo(pathTo(datastoreId, id), {
    ...params,
    at: undefined,
    view: undefined,
    q: filter || undefined,
    in: isAll ? "all" : undefined,
  });
}

/** Back to the list alone. */
export function closeEntry({ datastoreId, isAll, params }: BrowseRoute): void {
  goTo(pathTo(isAll ? undefined : datastoreId), { ...params, at: undefined, q: undefined, in: undefined });
}

/** Narrows a list to the entries that the search of everything finds. */
export const toWordFilters = ({ filter }: Pick<BrowseRoute, "filter">): UiFilter[] =>
  hasFindableWord(filter) ? [{ field: "words", operator: "contains", value: toQuery(filter) }] : [];

/** Narrows a list to what was edited within these days, or whatever else the time tells. */
export function toTimeFilters({ from, to }: Pick<BrowseRoute, "from" | "to">, field: TimeField): UiFilter[] {
  const since = from ? startOfDay(from) : undefined;
  const until = to ? startOfDay(to, 1) : undefined;
  if (field === "startDate") {
    const days = [since ?? -LAST_TIME, until ?? LAST_TIME];
    return [{ field: "takesPlace", operator: "between", value: days }];
  }
  return [
    ...(since !== undefined ? [{ field, operator: "gte", value: since }] : []),
    ...(until !== undefined ? [{ field, operator: "lt", value: until }] : []),
  ];
}

/** Where the reader lives. */
export function startOfDay(day: string, daysLater = 0): number | undefined {
  const [year, month, date] = day.split("-").map(Number) as [number, number, number];
  const time = new Date(year, month - 1, date + daysLater).getTime();
  return Number.isNaN(time) ? undefined : time;
}

function pathTo(datastoreId?: number, rootId?: number): string {
  return ["/browse", datastoreId, rootId].filter((part) => part !== undefined).join("/");
}

function toId(part: string): number | undefined {
  const id = Number(part);
  return Number.isInteger(id) ? id : undefined;
}
