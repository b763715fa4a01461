import type { Element, Nodes, Parents } from "hast";

const names = (list: string): ReadonlySet<string> => new Set(list.split(" "));

/** Each is a block of its own. So are those divisions that hold something. */
export const SEMANTIC_BLOCK_ELEMENTS = names(
  "p h1 h2 h3 h4 h5 h6 ul ol dl pre blockquote table hr article section main header footer aside nav " +
    "figure figcaption picture details summary address video audio iframe",
);
/** What no reader sees. */
export const SKIP_ELEMENTS = names("script style template head title meta link noscript");
/** They stay whole: a quote with its paragraphs, a list with its items. */
export const ATOMIC_BLOCK_ELEMENTS = names(
  "h1 h2 h3 h4 h5 h6 ul ol dl pre blockquote table hr img picture summary video audio iframe",
);
export const CODE_TAGS = names("pre code kbd samp");
/** Something is to be seen there without any text. */
const VISIBLE_BY_THEMSELVES = names("img picture video audio iframe embed object hr svg math");
const BREAKING = names("br p div li dt dd tr td th h1 h2 h3 h4 h5 h6 pre blockquote figcaption");

/** Deeper than anybody writes. Elements below it are ignored. */
export const MAX_TRAVERSAL_DEPTH = { detection: 1000, flags: 100 } as const;

export const tagOf = (node: Nodes): string => (node.type === "element" ? node.tagName.toLowerCase() : "");

export const isSkipped = (node: Nodes): boolean => SKIP_ELEMENTS.has(tagOf(node));

const isWhiteSpace = (node: Nodes): boolean => node.type === "text" && node.value.trim() === "";

export const withoutWhiteSpace = ({ children }: Parents): readonly Nodes[] =>
  children.filter((child) => !isWhiteSpace(child));

const NONE: ReadonlySet<Nodes> = new Set();
/** Divisions are asked again for each one around them, and pages nest them by the dozen. */
const KNOWN_DIVISIONS = new WeakMap<Nodes, boolean>();

/** Whether a reader would see anything, apart from the nodes that are left out. */
export function hasContent(node: Nodes, leftOut = NONE): boolean {
  if (tagOf(node) !== "div" || leftOut.size > 0) return findContent(node, leftOut);
  const known = KNOWN_DIVISIONS.get(node) ?? findContent(node, leftOut);
  KNOWN_DIVISIONS.set(node, known);
  return known;
}

function findContent(node: Nodes, leftOut: ReadonlySet<Nodes>): boolean {
  if (node.type === "text") return node.value.trim() !== "";
  if (!("children" in node) || isSkipped(node)) return false;
  if (VISIBLE_BY_THEMSELVES.has(tagOf(node))) return true;
  return node.children.some((child) => !leftOut.has(child) && hasContent(child, leftOut));
}

export function textOf(node: Nodes, leftOut: ReadonlySet<Nodes>): string {
  if (node.type === "text") return node.value;
  if (!("children" in node) || isSkipped(node)) return "";
  const text = node.children.map((child) => (leftOut.has(child) ? "" : textOf(child, leftOut))).join("");
  return BREAKING.has(tagOf(node)) ? `${text}\n` : text;
}

const HIDING_STYLE = /(?:^|;)\s*(?:display\s*:\s*none|visibility\s*:\s*hidden)\b/i;

export function isHidden({ properties }: Element): boolean {
  return Boolean(properties.hidden) || HIDING_STYLE.test(String(properties.style ?? ""));
}
