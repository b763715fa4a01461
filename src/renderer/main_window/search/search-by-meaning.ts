import { EmbeddingIpcChannel } from "../../../../shared/channels/embeddings.ts";
import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import { toQuery } from "../../../../shared/search/query-text.ts";
import { ask } from "../bridge/ask.ts";
import { featureFlags } from "../queries/feature-flags.ts";
import { fetchAncestors } from "./fetch-ancestors.ts";
import { type Hit, toHits } from "./hits.ts";
import type { Search } from "./search-vault.ts";

/** Why a search went by word alone. */
export type MeaningLack = "off" | "nothing-ready" | "no-answer" | "locked";

/** What was found by word and by meaning at once, the best first. */
export interface JoinedAnswer {
  readonly hits: readonly Hit[];
  readonly lack?: MeaningLack;
}

interface MeaningRequest extends Pick<Search, "text" | "datastoreIds" | "time"> {
  /** What shows the answer. */
  readonly view: string;
  readonly signal: AbortSignal;
  /** By meaning alone, rather than also by word. */
  readonly isByMeaningAlone?: boolean;
  readonly isWanted?: (block: UiBlock) => boolean;
}

const LIMIT = 60;
const LONGEST_QUERY = 10_000;
const LACKS: Readonly<Record<string, MeaningLack>> = {
  "cloud-semantic-search-secure-storage-locked": "locked",
  "semantic-search-nothing-embedded": "nothing-ready",
  "semantic-search-unavailable": "no-answer",
};
/** There is always something that is nearest. What is much further away than that isn't close. */
const SHARE_OF_NEAREST = 0.8;

/** A letter has no meaning, and no text is close to it. */
export const hasMeaning = (text: string): boolean => /[\p{L}\p{N}]{2}|\p{Lo}/u.test(text);

export async function searchByMeaning(
  vaultId: string,
  { text, datastoreIds = [], time, view, signal, ...wishes }: MeaningRequest,
): Promise<JoinedAnswer> {
  if (!featureFlags.value["embedding-enabled"]) return { hits: [], lack: "off" };
  const filters = { ...(datastoreIds.length > 0 && { datastoreIds }), ...(time && { timeRange: time }) };
  const query = wishes.isByMeaningAlone ? text : toQuery(text);
  const { data, meta } = await ask(EmbeddingIpcChannel.HYBRID_SEARCH, {
    vaultId,
    query: query.slice(0, LONGEST_QUERY),
    limit: LIMIT,
    view,
    ...(wishes.isByMeaningAlone && { semanticWeight: 1 }),
    ...(Object.keys(filters).length > 0 && { filters }),
  });
  signal.throwIfAborted();
  const wanted = wishes.isWanted ? data.filter(wishes.isWanted) : data;
  const least = findLeastScore(wanted.flatMap(({ vectorScore }) => vectorScore ?? []));
  const close = wanted.filter(
    ({ matchSource, vectorScore }) =>
      matchSource === "both" ||
      (matchSource === "fts" ? !wishes.isByMeaningAlone : (vectorScore ?? 0) >= least),
  );
  const found = close.map((row) => ({ row, matchedColumns: [], propertyMatches: [] }));
  const ancestors = await fetchAncestors(vaultId, close);
  const marked = wishes.isByMeaningAlone ? "" : text;
  const hits = toHits(found, ancestors, marked).map((hit, index) =>
    close[index]!.matchSource === "vector" || wishes.isByMeaningAlone ? { ...hit, isClose: true } : hit,
  );
  const lack = (meta.limitations ?? []).map((limitation) => LACKS[limitation]).find(Boolean);
  return { hits, ...(lack && { lack }) };
}

/** Models differ in how far apart they put things, so that the whole range of what was found counts as well. */
function findLeastScore(scores: readonly number[]): number {
  const nearest = Math.max(...scores);
  const furthest = Math.min(...scores);
  return Math.max(nearest * SHARE_OF_NEAREST, (nearest + furthest) / 2);
}
