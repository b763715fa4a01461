import type { Blockquote, Paragraph, Parent, RootContent } from "mdast";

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
  const [paragraph, ...others] = quote.children;
  const text = paragraph?.type === "paragraph" ? paragraph.children[0] : undefined;
  if (paragraph?.type !== "paragraph" || text?.type !== "text") return null;
  const [line = "", ...furtherLines] = text.value.split("\n");
  const data = parseCalloutHeader(line);
  if (!data) return null;
  const inlines: Paragraph["children"] = paragraph.children.slice(1);
  if (furtherLines.length > 0) inlines.unshift({ type: "text", value: furtherLines.join("\n") });
  const body: RootContent[] = inlines.length > 0 ? [{ type: "paragraph", children: inlines }] : [];
  return { type: "obsidianCallout", data, children: [...body, ...others], position: quote.position };
}
