/*
 * Scores tools against one search with BM25, plus fixed bonuses and penalties. The constructor
 * does once what depends on the whole catalog: it cuts the query into distinct telling words,
 * counts how many tools mention each and takes the average length. Each entry is then weighed
 * against these numbers, and the reasons are given along with the score. Scores compare only
 * within one scorer, since the weights come from its entries and its query.
 */
import { SearchIntent } from "./search-intent.ts";
import { isTellingToken, tokenizeToolQuery } from "./tokenize-tool-query.ts";
import type { ToolCatalogEntry } from "./tool-catalog-entry.ts";

export type MatchReason =
  "exact-id-or-name" | "action-id" | "domain" | "tag" | "parameter" | "lexical" | "mutation-intent-mismatch";

export interface ToolScore {
  readonly score: number;
  readonly reasons: readonly MatchReason[];
}

// How fast further mentions of a word count less, and how much long descriptions do.
const K1 = 1.2;
const B = 0.75;
/**
 * Outweighs a match of the domain (2) or of a tag (1.5) alone, but not that of a whole name (25).
 */
const MUTATION_MISMATCH_PENALTY = 3;
const PENALTY_PER_BURDEN = 0.5;

/** Tells how well the tools of a catalog answer one search. */
export class ToolScorer {
  readonly queryTokens: readonly string[];
  readonly #query: string;
  readonly #intent: SearchIntent;
  readonly #tokens: ReadonlyMap<ToolCatalogEntry, readonly string[]>;
  readonly #averageLength: number;
  /** How rare each word of the query is among the tools. */
  readonly #weights: ReadonlyMap<string, number>;

  constructor(entries: readonly ToolCatalogEntry[], query: string) {
    this.#query = normalize(query);
    this.queryTokens = [...new Set(tokenizeToolQuery(query).filter(isTellingToken))];
    this.#intent = new SearchIntent(this.queryTokens);
    this.#tokens = new Map(entries.map((entry) => [entry, entry.searchTokens.filter(isTellingToken)]));
    const lists = [...this.#tokens.values()];
    const count = Math.max(lists.length, 1);
    // At least 1, even for an empty catalog, since #scoreWords divides by it.
    this.#averageLength = Math.max(lists.reduce((sum, { length }) => sum + length, 0) / count, 1);
    this.#weights = new Map(
      this.queryTokens.map((token) => {
        // Counts tools, not occurrences. Among six tools a word found in one weighs ln(1 + 5.5 /
        // 1.5), about 1.54, and a word found in all six about 0.07. The added 1 keeps the weight
        // above zero.
        const mentions = lists.filter((tokens) => tokens.includes(token)).length;
        return [token, Math.log(1 + (count - mentions + 0.5) / (mentions + 0.5))];
      }),
    );
  }

  score(entry: ToolCatalogEntry): ToolScore {
    const reasons: MatchReason[] = [];
    let score = this.#scoreWords(entry);
    const { actionId, providerName, name } = entry;
    const { domain, tags, parameters } = entry;
    // Each bonus counts once, however many words hit. "search mail" gives a tool named "Search
    // Mail" with the id mail.search and the domain mail 25 + 4 + 2 = 31.
    const bonuses: readonly [MatchReason, number, () => boolean][] = [
      ["exact-id-or-name", 25, () => [actionId, providerName, name].map(normalize).includes(this.#query)],
      ["action-id", 4, () => this.#mentions(actionId)],
      ["domain", 2, () => this.#mentions(domain)],
      ["tag", 1.5, () => this.#mentions(...tags)],
      [
        "parameter",
        0.75,
        () => this.#mentions(...parameters.flatMap((each) => [each.name, each.description])),
      ],
    ];
    for (const [reason, bonus, applies] of bonuses) {
      if (!applies()) continue;
      score += bonus;
      reasons.push(reason);
    }
    // Comes before the penalties, so that a tool found by its words alone keeps a reason even if
    // its score then falls to 0.
    if (score > 0 && reasons.length === 0) reasons.push("lexical");
    score -= this.#intent.penaltyFor(entry);
    if (!this.#intent.fits(entry)) {
      score -= MUTATION_MISMATCH_PENALTY;
      reasons.push("mutation-intent-mismatch");
    }
    return { score: Math.max(score - PENALTY_PER_BURDEN * countBurdens(entry), 0), reasons };
  }

  #scoreWords(entry: ToolCatalogEntry): number {
    const tokens = this.#tokens.get(entry) ?? [];
    const length = Math.max(tokens.length, 1);
    return this.queryTokens.reduce((sum, token) => {
      const mentions = tokens.filter((each) => each === token).length;
      // At average length one mention gives 2.2 / 2.2 = 1 times the weight, and two give 4.4 / 3.2
      // = 1.375. At twice that length one mention gives 2.2 / 3.1, about 0.71.
      const saturation = mentions + K1 * (1 - B + (B * length) / this.#averageLength);
      return sum + ((this.#weights.get(token) ?? 0) * mentions * (K1 + 1)) / saturation;
    }, 0);
  }

  #mentions(...texts: readonly string[]): boolean {
    const tokens = tokenizeToolQuery(texts.join(" "));
    return this.queryTokens.some((token) => tokens.includes(token));
  }
}

function normalize(text: string): string {
  // Makes mail.archive, mail_archive and "Mail Archive" the same. The order of the words still
  // counts.
  return (text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []).join(" ");
}

/** Of two tools that answer alike, the one that costs less comes first. */
function countBurdens({ longRunning, requiresApproval, isCompensation }: ToolCatalogEntry): number {
  return [longRunning, requiresApproval, isCompensation].filter(Boolean).length;
}
