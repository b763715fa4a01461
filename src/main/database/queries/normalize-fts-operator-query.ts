import { MOST_TERMS } from "../../../../shared/search/cut-term.ts";
import { quoteFtsText } from "./quote-fts-text.ts";

// The index knows no shorter pieces of text.
const MIN_PREFIX_CHARACTERS = 3;

export interface FtsNormalizedQuery {
  /** What FTS5 is to match. */
  readonly expression: string;
  /** What was changed or given up on the way. */
  readonly normalizations: readonly FtsNormalization[];
}

export type FtsNormalization =
  | "empty-query"
  | `operators-unsupported:${
      | "NEAR"
      | "column-prefix"
      | "grouping"
      | "short-prefix"
      | "leading-not"
      | "adjacent-operators"
      | "negated-prefix"}`
  | `query-normalized:${"token-sanitized" | "phrase-fallback"}`
  | "query-truncated:clause-limit";

interface Token {
  readonly kind: "operator" | "word" | "prefix" | "phrase";
  readonly expression: string;
}

const UNSUPPORTED_SYNTAX = [
  [/(?<![\p{L}\p{N}_])NEAR\s*\(/iu, "operators-unsupported:NEAR"],
  [/\^/, "operators-unsupported:column-prefix"],
  [/[()]/, "operators-unsupported:grouping"],
] as const;

const PHRASE = `"[^"]*(?:""[^"]*)*"(?!")`;
const ALL_PHRASES = new RegExp(PHRASE, "g");
// Signs of their own, such as those of currencies, emoji and arrows.
const SIGN = String.raw`(?!\p{ASCII})\p{S}`;
// A word may hold the marks of names, numbers and addresses, but does not end in the punctuation of a sentence.
const WORD_START = String.raw`(?:[\p{L}\p{N}_]|${SIGN}|[$+](?=\p{N}))`;
const WORD_INSIDE = String.raw`(?:[\p{L}\p{M}\p{N}_@.'’\-/&#%+$=\u200d]|${SIGN}|(?<=\p{N})[,:](?=\p{N}))`;
const WORD_END = String.raw`(?:[\p{L}\p{M}\p{N}_@#%+$]|${SIGN})`;
const WORD = `${WORD_START}(?:${WORD_INSIDE}*${WORD_END})?`;
const TOKEN = new RegExp(`(?<phrase>${PHRASE})|(?<word>${WORD})(?<star>\\*)?|(?<other>\\S)`, "gu");

/**
 * Turns what a person typed into a safe FTS5 expression: words, "phrases", beginnings* and AND, OR, NOT between them.
 * Whatever cannot be expressed like that is searched as one phrase.
 */
export function normalizeFtsOperatorQuery(query: string): FtsNormalizedQuery {
  const text = query.trim();
  if (!text) return { expression: quoteFtsText(""), normalizations: ["empty-query"] };
  const tags = new Set<FtsNormalization>();
  const tokens = hasSupportedSyntax(text, tags) && readTokens(text, tags);
  const expression = tokens && joinClauses(tokens, tags);
  if (!expression && tags.size === 0) tags.add("query-normalized:phrase-fallback");
  return { expression: expression || quoteFtsText(text), normalizations: [...tags] };
}

function hasSupportedSyntax(text: string, tags: Set<FtsNormalization>): boolean {
  const withoutPhrases = text.replace(ALL_PHRASES, '""');
  const found = UNSUPPORTED_SYNTAX.find(([syntax]) => syntax.test(withoutPhrases));
  if (found) tags.add(found[1]);
  return !found;
}

/** Answers nothing where the text cannot be taken apart. */
function readTokens(text: string, tags: Set<FtsNormalization>): Token[] | undefined {
  const tokens: Token[] = [];
  let isReadable = true;
  let isSanitized = false;
  for (const { groups: { phrase, word, star, other } = {} } of text.matchAll(TOKEN)) {
    const isShortPrefix = word && star && [...word].length < MIN_PREFIX_CHARACTERS;
    if (isShortPrefix) tags.add("operators-unsupported:short-prefix");
    if (isShortPrefix || other === '"') {
      isReadable = false;
      break;
    }
    if (phrase) tokens.push({ kind: "phrase", expression: phrase });
    else if (word) tokens.push(readWord(word, star));
    else isSanitized = true;
  }
  if (isSanitized) tags.add("query-normalized:token-sanitized");
  return isReadable && tokens.length > 0 ? tokens : undefined;
}

function readWord(word: string, star = ""): Token {
  const operator = word.toUpperCase();
  if (!star && ["AND", "OR", "NOT"].includes(operator)) return { kind: "operator", expression: operator };
  return { kind: star ? "prefix" : "word", expression: quoteFtsText(word) + star };
}

/** Answers nothing where the operators make no sense. */
function joinClauses(tokens: readonly Token[], tags: Set<FtsNormalization>): string | undefined {
  const clauses: string[] = [];
  // Each stands behind the clause of the same place.
  const connectors: string[] = [];
  for (const { kind, expression } of tokens) {
    if (kind === "operator") {
      if (connectors.length === clauses.length) {
        const isLeadingNot = clauses.length === 0 && expression === "NOT";
        tags.add(`operators-unsupported:${isLeadingNot ? "leading-not" : "adjacent-operators"}`);
        return undefined;
      }
      connectors.push(` ${expression} `);
      continue;
    }
    if (kind === "prefix" && connectors.at(-1) === " NOT ") {
      tags.add("operators-unsupported:negated-prefix");
      return undefined;
    }
    if (clauses.length === MOST_TERMS) {
      tags.add("query-truncated:clause-limit");
      break;
    }
    if (connectors.length < clauses.length) connectors.push(" ");
    clauses.push(expression);
  }
  return clauses.reduce((joined, clause, index) => joined + connectors[index - 1] + clause);
}
