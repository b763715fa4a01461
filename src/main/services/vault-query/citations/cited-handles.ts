/** A handle in square brackets, also as the text of a link. */
export const CITATION = /\[\s*((?:[SBN]|src_)\d+)\s*\]/g;

/** In the order of the text, with repetitions. */
export function findCitedHandles(text: string): string[] {
  return [...text.matchAll(CITATION)].map(([, handle = ""]) => handle);
}
