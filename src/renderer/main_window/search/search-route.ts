import { goTo, useRoute } from "../routing/route.ts";
import type { Search } from "./search-vault.ts";

/** What the address says of a search: `/search?q=harbour&source=3,7&from=2024-05-01&to=2024-05-31&sort=newest`. */
export interface SearchParams {
  readonly q?: string;
  /** A block, in place of a text: what is close to it is looked for. */
  readonly near?: string;
  readonly source?: string;
  /** Days, as date fields write them. */
  readonly from?: string;
  readonly to?: string;
  readonly sort?: string;
}

/** From 1970, in both directions: dates end there. */
const FURTHEST_MS = 8.64e15;

export const useSearchParams = (): SearchParams => useRoute().params;

/** A filter is no step of its own for the back command. */
export const changeSearch = (params: SearchParams, change: SearchParams): void =>
  goTo("/search", { ...params, ...change }, { replace: true });

export const isNarrowed = ({ source, from, to }: SearchParams): boolean => Boolean(source || from || to);

export const searchEverywhere = (params: SearchParams): void =>
  changeSearch(params, { source: undefined, from: undefined, to: undefined });

/** Also as it was narrowed. */
export const searchAgain = ({ text, params }: { readonly text: string; readonly params: SearchParams }) =>
  goTo("/search", { ...params, q: text }, { replace: true });

export const readSources = ({ source = "" }: SearchParams): number[] =>
  source.split(",").map(Number).filter(Boolean);

export function readSearch(text: string, params: SearchParams): Search {
  const near = Number(params.near) || undefined;
  const start = startOfDay(params.from);
  const lastDay = startOfDay(params.to);
  const end = lastDay && new Date(lastDay).setDate(lastDay.getDate() + 1) - 1;
  return {
    text: text.trim(),
    // Whoever types looks for something else.
    ...(near && !text.trim() && { near }),
    datastoreIds: readSources(params),
    ...((start || end) && { time: { start: start?.getTime() ?? -FURTHEST_MS, end: end ?? FURTHEST_MS } }),
    isNewestFirst: params.sort === "newest",
  };
}

/** In the time zone of the reader. */
export function startOfDay(day: string | undefined): Date | undefined {
  const date = new Date(`${day}T00:00`);
  return Number.isNaN(date.getTime()) ? undefined : date;
}
