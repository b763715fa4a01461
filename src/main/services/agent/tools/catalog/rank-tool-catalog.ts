/*
 * Divides the tools of a catalog, for one query, into matches and skips with a reason. Tools that
 * may not be found, or that the model has already, are set aside unscored; the others are scored
 * by a ToolScorer made for this query and held against the threshold. The matches are then sorted
 * and cut to the limit. Last, the actions that the caller expected are compared with that final
 * selection.
 */
import type { ToolCatalogEntry } from "./tool-catalog-entry.ts";
import type { ToolCatalogIndex } from "./tool-catalog-index.ts";
import { type MatchReason, ToolScorer } from "./tool-scorer.ts";

export interface RankingOptions {
  readonly minScore?: number | undefined;
  readonly limit?: number | undefined;
  /** The only actions that this search may find. */
  readonly allowedActionIds?: readonly string[] | undefined;
  /** The model sees these already. */
  readonly eagerActionIds?: readonly string[] | undefined;
  /** Whoever searches wants to know what became of these. */
  readonly expectedActionIds?: readonly string[] | undefined;
}

export interface ToolMatch {
  readonly actionId: string;
  readonly providerName: string;
  readonly score: number;
  /** Between 0 and 1. */
  readonly confidence: number;
  readonly reasons: readonly MatchReason[];
}

export interface SkippedTool {
  readonly actionId: string;
  readonly providerName: string;
  readonly reason: "not-allowed" | "already-eager" | "below-threshold" | "mutation-intent-mismatch";
}

export interface UnavailableTool {
  readonly actionId: string;
  readonly reason: "not-found" | "filtered" | "not-selected";
}

export interface ToolSearchResult {
  readonly query: string;
  readonly matches: readonly ToolMatch[];
  readonly diagnostics: {
    readonly queryTokens: readonly string[];
    readonly selected: readonly string[];
    readonly skipped: readonly SkippedTool[];
    readonly unavailable: readonly UnavailableTool[];
  };
}

const DEFAULT_MIN_SCORE = 1;
const DEFAULT_LIMIT = 8;

/** Finds the tools that fit what somebody is after, the best first. */
export function rankToolCatalog(
  index: ToolCatalogIndex,
  query: string,
  options: RankingOptions = {},
): ToolSearchResult {
  const { minScore = DEFAULT_MIN_SCORE } = options;
  // A negative limit has to become 0, since `slice(0, -1)` would keep all matches but the last.
  const limit = Math.max(options.limit ?? DEFAULT_LIMIT, 0);
  const scorer = new ToolScorer(index.entries, query);
  const { queryTokens } = scorer;
  const findObstacle = obstaclesOf(options);
  const skipped: SkippedTool[] = [];
  const matches: ToolMatch[] = [];
  // Without room for a match or a word to go by, no entry is looked at, and nothing is listed as
  // skipped. Expected actions are still reported.
  for (const entry of limit > 0 && queryTokens.length > 0 ? index.entries : []) {
    const { actionId, providerName } = entry;
    const obstacle = findObstacle(entry);
    if (obstacle) {
      skipped.push({ actionId, providerName, reason: obstacle });
      continue;
    }
    const { score, reasons } = scorer.score(entry);
    // The exact score is compared, before rounding: 0.9996 misses a threshold of 1, though it
    // would round to 1.
    if (score >= minScore) {
      // Rises with the score, ever more slowly: 5 gives 0.5, and 15 gives 0.75.
      const confidence = round(score / (score + 5));
      matches.push({ actionId, providerName, score: round(score), confidence, reasons });
    } else {
      const wasDemoted = reasons.includes("mutation-intent-mismatch");
      skipped.push({
        actionId,
        providerName,
        reason: wasDemoted ? "mutation-intent-mismatch" : "below-threshold",
      });
    }
  }
  // The sort is stable, so tools with equal rounded scores stay in the order of the index. Those
  // cut off by the limit don't appear in `skipped`.
  const best = matches.toSorted((a, b) => b.score - a.score).slice(0, limit);
  const selected = best.map(({ actionId }) => actionId);
  const unavailable = (options.expectedActionIds ?? []).flatMap((actionId): UnavailableTool[] => {
    const entry = index.getByActionId(actionId);
    if (!entry) return [{ actionId, reason: "not-found" }];
    if (findObstacle(entry)) return [{ actionId, reason: "filtered" }];
    // Covers a score that was too low as well as a place beyond the limit.
    return selected.includes(actionId) ? [] : [{ actionId, reason: "not-selected" }];
  });
  return { query, matches: best, diagnostics: { queryTokens, selected, skipped, unavailable } };
}

function obstaclesOf({ allowedActionIds, eagerActionIds }: RankingOptions) {
  // No list allows every action, but an empty list allows none.
  const allowed = allowedActionIds && new Set(allowedActionIds);
  const eager = new Set(eagerActionIds);
  return ({ actionId }: ToolCatalogEntry) => {
    if (allowed && !allowed.has(actionId)) return "not-allowed";
    return eager.has(actionId) ? "already-eager" : undefined;
  };
}

function round(value: number): number {
  return Math.round(value * 1000) / 1000;
}
