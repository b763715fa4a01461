import type { Blockquote, Paragraph, Parent, PhrasingContent, RootContent, Text } from "mdast";
import { plainText } from "./plain-text.ts";

/** A quote that the reader shows as a box with a title. */
export interface CalloutNode extends Parent {
  type: "obsidianCallout";
  children: RootContent[];
  data: CalloutHeader;
}

export interface CalloutHeader {
  calloutType: string;
  /** The type as it was written. */
  rawType: string;
  title: string;
  fold: "open" | "closed" | "none";
  /** The title has links or formatting: it is the first paragraph of the callout. */
  isTitled?: boolean;
}

declare module "mdast" {
  interface RootContentMap {
    obsidianCallout: CalloutNode;
  }
}

const SYNONYMS: Readonly<Record<string, string>> = {
  note: "",
  abstract: "summary tldr",
  info: "",
  todo: "",
  tip: "hint important",
  success: "check done",
  question: "help faq",
  warning: "caution attention",
  failure: "fail missing",
  danger: "error",
  bug: "",
  example: "",
  quote: "cite",
};

const CALLOUT_TYPES: ReadonlyMap<string, string> = new Map(
  Object.entries(SYNONYMS).flatMap(([type, synonyms]) =>
    [type, ...synonyms.split(" ")].map((word) => [word, type] as const),
  ),
);

const HEADER_SIGNS = /^\[![^\]\s]+\][+-]?\s*/;

/** Reads the first line of a callout: "[!type]", a mark that says whether it is folded, and a title. */
export function parseCalloutHeader(line: string): CalloutHeader | null {
  const [, rawType, mark, rest = ""] = /^\[!([^\]\s]+)\]([+-]?)(.*)$/.exec(line) ?? [];
  if (rawType === undefined) return null;
  const calloutType = CALLOUT_TYPES.get(rawType.toLowerCase());
  return {
    calloutType: calloutType ?? "note",
    rawType,
    title: rest.trim() || (calloutType ? "" : rawType),
    fold: mark === "+" ? "open" : mark === "-" ? "closed" : "none",
  };
}

/** The quote as a callout; nothing when it is a mere quote. */
export function toCalloutNode(quote: Blockquote): CalloutNode | null {
  const header = readHeader(quote);
  const [paragraph, ...others] = quote.children;
  if (!header || paragraph?.type !== "paragraph") return null;
  // Words of the title behind the first formatted one are found here: titles are stored without their markup.
  const [text, ...inlines] = paragraph.children;
  const [, ...furtherLines] = plainText(text!).split("\n");
  if (furtherLines.length > 0) inlines.unshift({ type: "text", value: furtherLines.join("\n") });
  return {
    type: "obsidianCallout",
    data: header.data,
    position: quote.position,
    children: [...toParagraph(inlines), ...others],
  };
}

/** The same for readers: a title with links or formatting is the first paragraph, and any other stands in the data. */
export function toShownCallout(quote: Blockquote): CalloutNode | null {
  const header = readHeader(quote);
  if (!header) return null;
  const { data, line, below } = header;
  const [{ value }, ...inlines] = line;
  const isPlain = inlines.length === 0 && !value.includes("[[");
  const beginning = value.replace(HEADER_SIGNS, "");
  const title = [...(beginning ? [{ type: "text" as const, value: beginning }] : []), ...inlines];
  return {
    type: "obsidianCallout",
    data: isPlain ? data : { ...data, title: "", isTitled: true },
    position: quote.position,
    children: [...(isPlain ? [] : toParagraph(title)), ...toParagraph(below), ...quote.children.slice(1)],
  };
}

const toParagraph = (children: PhrasingContent[]): Paragraph[] =>
  children.length > 0 ? [{ type: "paragraph", children }] : [];

interface ReadHeader {
  readonly data: CalloutHeader;
  readonly line: readonly [Text, ...PhrasingContent[]];
  readonly below: PhrasingContent[];
}

function readHeader({ children: [paragraph] }: Blockquote): ReadHeader | null {
  if (paragraph?.type !== "paragraph" || paragraph.children[0]?.type !== "text") return null;
  const { line, below } = cutFirstLine(paragraph.children);
  const [first, ...inlines] = line;
  if (first?.type !== "text") return null;
  const text = line.map(plainText).join("");
  const data = parseCalloutHeader(text.replace(/[\r\n]/g, " "));
  // The sign of its type is never formatted.
  return data && HEADER_SIGNS.test(first.value) ? { data, line: [first, ...inlines], below } : null;
}

function cutFirstLine(inlines: readonly PhrasingContent[]) {
  const index = inlines.findIndex(
    (node) => node.type === "break" || (node.type === "text" && node.value.includes("\n")),
  );
  if (index < 0) return { line: inlines, below: [] };
  const line = inlines.slice(0, index);
  const below = inlines.slice(index + 1);
  const last = inlines[index]!;
  if (last.type !== "text") return { line, below };
  const end = last.value.indexOf("\n");
  const toText = (value: string): Text[] => (value === "" ? [] : [{ type: "text", value }]);
  return {
    line: [...line, ...toText(last.value.slice(0, end))],
    below: [...toText(last.value.slice(end + 1)), ...below],
  };
}
