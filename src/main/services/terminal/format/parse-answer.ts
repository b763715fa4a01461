import type { List, ListItem, Nodes, Parents, Root } from "mdast";
import { fromMarkdown } from "mdast-util-from-markdown";
import { gfmFromMarkdown } from "mdast-util-gfm";
import { gfm } from "micromark-extension-gfm";
import { visit } from "unist-util-visit";

export interface AnswerParsing {
  /** Whether the text around and between HTML tags stays. */
  readonly unsupportedTagStrategy: "keep" | "remove";
  readonly customTransformers: readonly ((root: Root) => void)[];
}

/** Markup has no use in a chat, while other words in angle brackets are the answer's own: placeholders, types. */
const MARKUP =
  /<!--[\s\S]*?-->|<\/?(?:a|abbr|b|blockquote|center|code|del|details|div|em|font|h[1-6]|hr|i|img|ins|kbd|li|mark|ol|p|pre|s|small|span|strong|sub|summary|sup|table|tbody|td|th|thead|tr|u|ul)(?:\s[^>]*)?\/?>/gi;
const LINE_BREAK = /<br\s*\/?>/gi;

/** Reads an answer and gives its tree the form in which Telegram can show it. */
export function parseAnswer(markdown: string, parsing: AnswerParsing): Root {
  const root = fromMarkdown(markdown, { extensions: [gfm()], mdastExtensions: [gfmFromMarkdown()] });
  visit(root, (node, index, parent) => {
    if (node.type === "list") writeMarkers(node);
    if (node.type === "html" && parsing.unsupportedTagStrategy === "keep") {
      keepText(node.value, parent as Parents, index as number);
    }
  });
  for (const transform of parsing.customTransformers) transform(root);
  return root;
}

function writeMarkers({ children, ordered, start }: List): void {
  for (const [index, item] of children.entries()) {
    const marker = ordered ? `${(start ?? 1) + index}. ` : "• ";
    item.data = { ...item.data, marker: marker + describeTask(item) };
  }
}

function describeTask({ checked }: ListItem): string {
  if (typeof checked !== "boolean") return "";
  return checked ? "☑ " : "☐ ";
}

function keepText(html: string, parent: Parents, index: number): void {
  const value = html.replace(LINE_BREAK, "\n").replace(MARKUP, "");
  (parent.children as Nodes[])[index] = { type: "text", value };
}
