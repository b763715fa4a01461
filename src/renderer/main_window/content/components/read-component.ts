/** A part of a note that the program which wrote it would run, such as "{{[[video]]: https://…}}". */
export interface NoteComponent {
  /** In small letters. */
  readonly type: string;
  readonly value: string;
}

export function readComponent(source: string): NoteComponent {
  const inner = source.replace(/^\{\{|\}\}$/g, "").trim();
  const [, linkedType, plainType = "", value = ""] =
    /^(?:\[\[([^\]]+)\]\]|([^:]*))\s*:?\s*(.*)$/s.exec(inner) ?? [];
  return { type: (linkedType ?? plainType).trim().toLowerCase(), value: value.trim() };
}

/** For texts without any elements, such as the line of a list. */
export const writeBoxes = (text: string): string =>
  text.replace(/\{\{(?:\[\[)?(TODO|DONE)(?:\]\])?\}\}/g, (_, state) => (state === "DONE" ? "☑" : "☐"));

/** A page, what begins a group, or its end. */
const QUERY_PART = /\[\[([^\]]{1,500})\]\]|\{\s*(\w+)\s*:|\}/g;

interface QueryGroup {
  readonly operator: string;
  readonly parts: string[];
}

/** What a query such as "{and: [[a]] {or: [[b]] [[c]]}}" looks for: "a and (b or c)". */
export function describeQuery(query: string): string {
  const groups: QueryGroup[] = [];
  const found: string[] = [];
  const add = (part: string) => (groups.at(-1)?.parts ?? found).push(part);
  const close = () => {
    const group = groups.pop();
    if (group) add(describeGroup(group, groups.length > 0));
  };
  for (const [, page, operator] of query.matchAll(QUERY_PART)) {
    if (page) add(page);
    else if (operator) groups.push({ operator: operator.toLowerCase(), parts: [] });
    else close();
  }
  while (groups.length > 0) close();
  return found.join(" ") || query;
}

/** The search that finds what it does, where a search can say it: what names all of these pages. */
export function toSearch(query: string): string | undefined {
  if (/\b(?!and\b)\w+\s*:/i.test(query.replace(/\[\[[^\]]*\]\]/g, ""))) return undefined;
  const pages = Array.from(query.matchAll(QUERY_PART), ([, page]) => page).filter(Boolean);
  return pages.length > 0 ? pages.map((page) => `"${page}"`).join(" ") : undefined;
}

function describeGroup({ operator, parts }: QueryGroup, isInner: boolean): string {
  if (operator === "not") return `not ${parts.join(", ")}`;
  if (operator === "between") return parts.join(" to ");
  const text = parts.join(` ${operator} `);
  return isInner && parts.length > 1 ? `(${text})` : text;
}
