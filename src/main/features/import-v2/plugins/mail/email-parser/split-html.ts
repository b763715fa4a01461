/** The trees of more tags would fill the memory. */
const MAX_TAGS = 100_000;
const SHORTEST_TAG_LENGTH = "<p>".length;

const MARKUP = /<!--|-->|<(\/?)([a-z][a-z0-9]*)/gi;
const LINE_STARTS = new Set(["br", "div", "li", "p", "tr"]);
/** Within them, tags are none, or lines must stay together. */
const UNDIVIDED = new Set(["pre", "script", "style", "textarea", "title"]);

/** Huge mails, most often lists that a program wrote, in parts that can be read one by one. */
export function splitHtml(html: string): string[] {
  if (html.length < MAX_TAGS * SHORTEST_TAG_LENGTH) return [html];
  const parts: string[] = [];
  let part = { start: 0, opening: "", tags: 0 };
  let openTables = 0;
  let awaitedEnd: string | undefined;
  for (const { 0: markup, 1: slash, 2: written = "", index } of html.matchAll(MARKUP)) {
    const name = written.toLowerCase();
    if (awaitedEnd) {
      if (markup.toLowerCase() === awaitedEnd) awaitedEnd = undefined;
      continue;
    }
    if (markup === "<!--") awaitedEnd = "-->";
    if (!slash && UNDIVIDED.has(name)) awaitedEnd = `</${name}`;
    if (name === "table") openTables = Math.max(0, openTables + (slash ? -1 : 1));
    part.tags += 1;
    if (part.tags <= MAX_TAGS || slash || !LINE_STARTS.has(name)) continue;
    parts.push(part.opening + html.slice(part.start, index));
    const cell = name === "tr" ? "<table>" : "<table><tr><td>";
    part = { start: index, opening: openTables > 0 ? cell : "", tags: 0 };
  }
  return [...parts, part.opening + html.slice(part.start)];
}
