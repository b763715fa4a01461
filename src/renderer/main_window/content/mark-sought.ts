import { findMatches } from "./find-matches.ts";

const NAME = "sought";

/**
 * Marks what was searched for without changing the element, until somebody goes on. Answers the first match; nothing
 * while the element doesn't show any.
 */
export function markSought(element: Element, search: string): Range | undefined {
  const ranges = listTexts(element).flatMap((text) =>
    findMatches(text.data, search).map(({ start, end }) => {
      const range = new Range();
      range.setStart(text, start);
      range.setEnd(text, end);
      return range;
    }),
  );
  if (ranges.length === 0) return undefined;
  CSS.highlights.set(NAME, new Highlight(...ranges));
  addEventListener("keydown", unmark, { once: true });
  addEventListener("hashchange", unmark, { once: true });
  return ranges[0];
}

const unmark = (): void => void CSS.highlights.delete(NAME);

function listTexts(element: Element): Text[] {
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  while (walker.nextNode()) texts.push(walker.currentNode as Text);
  return texts;
}
