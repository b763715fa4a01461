import { parseRoute } from "../routing/route.ts";
import { findMatches } from "./find-matches.ts";

const NAME = "sought";

/** Where the marked words are. */
let markedPath = "";

/**
 * Marks what was searched for without changing the element, until somebody goes elsewhere. Answers the first match;
 * nothing while the element doesn't show any.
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
  markedPath = readPath();
  addEventListener("hashchange", unmarkElsewhere);
  return ranges[0];
}

/** The event may still come of what led here, and a page changes its own address. */
function unmarkElsewhere(): void {
  if (readPath() === markedPath) return;
  removeEventListener("hashchange", unmarkElsewhere);
  CSS.highlights.delete(NAME);
}

const readPath = (): string => parseRoute(window.location.hash).path;

function listTexts(element: Element): Text[] {
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  while (walker.nextNode()) texts.push(walker.currentNode as Text);
  return texts;
}
