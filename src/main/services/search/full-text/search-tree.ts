import { comparedText } from "../../../../../shared/search/compared-text.ts";
import { cutTerm } from "../../../../../shared/search/cut-term.ts";

export type SearchTree =
  | SearchTerm
  | { readonly kind: "all" | "any"; readonly parts: readonly SearchTree[] }
  | { readonly kind: "without"; readonly wanted: SearchTree; readonly unwanted: SearchTree };

export interface SearchTerm {
  readonly kind: "term";
  readonly text: string;
  /** Whether it has to stand in the text of a block, and not only beside it. */
  readonly isInText?: boolean;
}

const TOKEN = /"(?<quoted>(?:[^"]|"")*)"\*?|(?<operator>AND|OR|NOT)/g;

/** What an expression of quoted words with AND, OR and NOT between them looks for. It is read as FTS5 reads it. */
export function readSearchTree(expression: string): SearchTree {
  const tokens = Array.from(expression.matchAll(TOKEN), ({ groups }) => groups!);
  const readTerm = (quoted: string) => {
    const text = comparedText(quoted.replaceAll('""', '"'));
    return text === " " ? "" : cutTerm(text, tokens.length);
  };
  let next = 0;
  const isNext = (operator?: string) => next < tokens.length && tokens[next]!.operator === operator;

  // Words without an operator between them belong together more closely than any others.
  const readWords = (): SearchTree => {
    const parts: SearchTree[] = [];
    while (isNext()) parts.push({ kind: "term", text: readTerm(tokens[next++]!.quoted!) });
    return join("all", parts);
  };
  const readExclusions = (): SearchTree => {
    let wanted = readWords();
    while (isNext("NOT")) {
      next += 1;
      wanted = { kind: "without", wanted, unwanted: readWords() };
    }
    return wanted;
  };
  const readList = (kind: "all" | "any", operator: string, readPart: () => SearchTree): SearchTree => {
    const parts = [readPart()];
    while (isNext(operator)) {
      next += 1;
      parts.push(readPart());
    }
    return join(kind, parts);
  };
  return readList("any", "OR", () => readList("all", "AND", readExclusions));
}

/** The same search with something else in place of each term. */
export function replaceTerms(tree: SearchTree, replace: (term: SearchTerm) => SearchTree): SearchTree {
  switch (tree.kind) {
    case "term":
      return replace(tree);
    case "without":
      return {
        kind: "without",
        wanted: replaceTerms(tree.wanted, replace),
        unwanted: replaceTerms(tree.unwanted, replace),
      };
    default:
      return join(
        tree.kind,
        tree.parts.map((part) => replaceTerms(part, replace)),
      );
  }
}

/** What a found text holds, or some of it. */
export function wantedTermsOf(tree: SearchTree): string[] {
  switch (tree.kind) {
    case "term":
      return tree.text ? [tree.text] : [];
    case "without":
      return wantedTermsOf(tree.wanted);
    default:
      return [...new Set(tree.parts.flatMap(wantedTermsOf))];
  }
}

/** None where the search is more than a list of words. */
export function listWords(tree: SearchTree | undefined): string[] {
  const isList =
    tree?.kind === "term" || (tree?.kind === "all" && tree.parts.every(({ kind }) => kind === "term"));
  return isList ? wantedTermsOf(tree) : [];
}

/** Each of several words, or how it may be spelled. None where the search is more than a list of words. */
export function listSpelledWords(tree: SearchTree): readonly SearchTree[] {
  const isWord = (part: SearchTree) =>
    part.kind === "term" || (part.kind === "any" && part.parts.every(({ kind }) => kind === "term"));
  return tree.kind === "all" && tree.parts.every(isWord) ? tree.parts : [];
}

export function join(kind: "all" | "any", parts: readonly SearchTree[]): SearchTree {
  const flat = parts.flatMap((part) => (part.kind === kind ? part.parts : [part]));
  // A pasted text repeats its words, and each would be looked up as often.
  const known = new Map(flat.map((part) => [part.kind === "term" ? part.text.toLowerCase() : part, part]));
  // Quotation marks with nothing to look for between them.
  if (known.size > 1) known.delete("");
  const distinct = [...known.values()];
  return distinct.length === 1 ? distinct[0]! : { kind, parts: distinct };
}
