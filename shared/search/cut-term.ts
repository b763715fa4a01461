/** More words aren't searched for. */
export const MOST_TERMS = 32;
/** Texts that begin alike for so long are the same. Who looks for several gets as many letters for all of them. */
const COMPARED_LETTERS = 1000;
const FEWEST_COMPARED_LETTERS = 50;

/** As much of a term as is searched for beside the others. */
export function cutTerm(term: string, termCount: number): string {
  const letterCount = Math.max(FEWEST_COMPARED_LETTERS, Math.floor(COMPARED_LETTERS / termCount));
  if (term.length <= letterCount) return term;
  const letters = Array.from(term.slice(0, 2 * letterCount));
  return letters.slice(0, letterCount).join("");
}
