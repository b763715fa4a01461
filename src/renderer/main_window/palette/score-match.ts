interface Named {
  readonly title: string;
  /** Further words by which it is found. */
  readonly keywords?: string;
}

const KEYWORD_WEIGHT = 0.6;
/** Fewer letters stand in the middle of nearly everything, or are a slip of it. */
const LEAST_LETTERS = 4;

/** How well something fits what was typed: 0 for not at all. Every word typed must fit. */
export function scoreMatch(typed: string, { title, keywords = "" }: Named): number {
  const text = typed.trim().toLowerCase();
  const words = wordsOf(text);
  if (words.length === 0) return 0;
  const titleWords = wordsOf(title.toLowerCase());
  const initials = titleWords.map(([letter]) => letter).join("");
  if (text.length > 1 && initials.startsWith(text)) return 0.7;
  const otherWords = wordsOf(keywords.toLowerCase());
  const scores = words.map((word) =>
    Math.max(bestOf(word, titleWords), KEYWORD_WEIGHT * bestOf(word, otherWords)),
  );
  if (scores.includes(0)) return 0;
  const average = scores.reduce((sum, score) => sum + score) / scores.length;
  return average + (title.toLowerCase().startsWith(text) ? 1 : 0);
}

const wordsOf = (text: string): string[] => text.match(/[\p{L}\p{M}\p{N}]+/gu) ?? [];

const bestOf = (typed: string, words: readonly string[]): number =>
  Math.max(0, ...words.map((word) => scoreWord(typed, word)));

function scoreWord(typed: string, word: string): number {
  if (word === typed) return 1;
  if (word.startsWith(typed)) return 0.9;
  if (typed.length < LEAST_LETTERS) return 0;
  if (word.includes(typed)) return 0.5;
  const beginnings = [-1, 0, 1].map((more) => word.slice(0, typed.length + more));
  return beginnings.some((beginning) => isSlip(typed, beginning)) ? 0.4 : 0;
}

/** A letter is missing, too much or wrong, or two are swapped. */
function isSlip(typed: string, word: string): boolean {
  let same = 0;
  while (same < typed.length && typed[same] === word[same]) same += 1;
  const [a, b] = [typed.slice(same), word.slice(same)];
  const isSwapped = a[0] === b[1] && a[1] === b[0] && a.slice(2) === b.slice(2);
  return a.slice(1) === b || a === b.slice(1) || a.slice(1) === b.slice(1) || isSwapped;
}
