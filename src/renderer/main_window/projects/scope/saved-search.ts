import type { ProposedScopeRule } from "../../../../../shared/projects/scope-rule.ts";
import { formsOf, isIndexed } from "../../../../../shared/search/search-term.ts";

const PARTS = /"(?<phrase>[^"]*)"?|(?<word>[^\s"]+)/g;

/** One of several alternatives that somebody wrote with OR between them. */
interface Alternative {
  readonly wanted: string[];
  readonly unwanted: string[];
}

/**
 * What finds whatever mentions this: all words, "phrases", either side of an OR, and nothing with the word behind a NOT.
 * Undefined where nothing can be looked up: the index knows no words of one or two letters.
 */
export function toSavedSearch(typed: string): ProposedScopeRule | undefined {
  const alternatives = readAlternatives(typed).filter(({ wanted }) => wanted.length > 0);
  if (alternatives.length === 0) return undefined;
  return {
    ...{ ruleType: "saved_search", action: "include" },
    targetId: alternatives.map(toExpression).join(" OR "),
    metadata: { query: typed.trim() },
  };
}

function readAlternatives(typed: string): Alternative[] {
  const alternatives: Alternative[] = [{ wanted: [], unwanted: [] }];
  let isUnwanted = false;
  for (const { groups: { phrase, word } = {} } of typed.matchAll(PARTS)) {
    if (word === "OR") alternatives.push({ wanted: [], unwanted: [] });
    const isOperator = word === "AND" || word === "OR" || word === "NOT";
    const term = (phrase ?? word ?? "").trim();
    const { wanted, unwanted } = alternatives.at(-1)!;
    if (!isOperator && isIndexed(term)) (isUnwanted ? unwanted : wanted).push(term);
    isUnwanted = word === "NOT";
  }
  return alternatives;
}

function toExpression({ wanted, unwanted }: Alternative): string {
  const all = wanted.map(toForms).join(" AND ");
  return unwanted.length > 0 ? `((${all}) NOT (${unwanted.map(toForms).join(" OR ")}))` : `(${all})`;
}

const toForms = (term: string): string =>
  `(${formsOf(term)
    .map((form) => `"${form}"`)
    .join(" OR ")})`;
