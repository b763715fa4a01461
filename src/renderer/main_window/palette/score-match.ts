import { withoutAccents } from "../../../../shared/search/accents.ts";

interface Named {
  readonly title: string;
  /** Further words by which it is found. */
  readonly keywords?: string;
}

type ScoreWord = (typed: string, word: string) => number;

const KEYWORD_WEIGHT = 0.6;
/** Fewer letters stand in the middle of nearly everything, or are a slip of it. */
const LEAST_LETTERS = 4;

/** How well something fits what was typed: 0 for not at all. Every word typed must fit. */
export const scoreMatch = (typed: string, named: Named): number => scoreWords(typed, named, scoreWord);

/** The same, but each word typed may be a slip of the pen. */
export const scoreLikeness = (typed: string, named: Named): number =>
  scoreWords(typed, named, (word, other) => scoreWord(word, other) || (isNearlyIn(word, other) ? 0.4 : 0));

export const beginsWith = (typed: string, { title }: Named): boolean =>
  withoutAccents(title).startsWith(withoutAccents(typed.trim()));

export const isNameOf = (typed: string, { title }: Named): boolean =>
  withoutAccents(title) === withoutAccents(typed.trim());

function scoreWords(typed: string, { title, keywords = "" }: Named, score: ScoreWord): number {
  const text = withoutAccents(typed.trim());
  const words = wordsOf(text);
  if (words.length === 0) return 0;
  const titleWords = wordsOf(withoutAccents(title));
  const initials = titleWords.map(([letter]) => letter).join("");
  if (text.length > 1 && initials.startsWith(text)) return 0.7;
  const otherWords = wordsOf(withoutAccents(keywords));
  const bestOf = (word: string, others: readonly string[]) =>
    Math.max(0, ...others.map((other) => score(word, other)));
  const scores = words.map((word) =>
    Math.max(bestOf(word, titleWords), KEYWORD_WEIGHT * bestOf(word, otherWords)),
  );
  return scores.includes(0) ? 0 : scores.reduce((sum, each) => sum + each) / scores.length;
}

const wordsOf = (text: string): string[] => text.match(/[\p{L}\p{M}\p{N}]+/gu) ?? [];

function scoreWord(typed: string, word: string): number {
  if (word === typed) return 1;
  if (word.startsWith(typed)) return 0.9;
  return typed.length >= LEAST_LETTERS && word.includes(typed) ? 0.5 : 0;
}

function isNearlyIn(typed: string, word: string): boolean {
  if (typed.length < LEAST_LETTERS) return false;
  return [-1, 0, 1].some((more) => isSlip(typed, word.slice(0, typed.length + more)));
}

/** A letter is missing, too much or wrong, or two are swapped. */
function isSlip(typed: string, word: string): boolean {
  let same = 0;
  while (same < typed.length && typed[same] === word[same]) same += 1;
  const a = typed.slice(same);
  const b = word.slice(same);
  const isSwapped = a[0] === b[1] && a[1] === b[0] && a.slice(2) === b.slice(2);
  return a.slice(1) === b || a === b.slice(1) || a.slice(1) === b.slice(1) || isSwapped;
}
