import { hashSearchQuery } from "../search/clusters/search-cluster-detected.ts";

/** What a receipt keeps of a search: only who knows the query can tell that it was this one. */
export function redactQuery<Searched extends object>(searched: Searched): Searched {
  if (!("query" in searched) || typeof searched.query !== "string") return searched;
  return { ...searched, query: "[REDACTED]", query_hash: hashSearchQuery(searched.query) };
}
