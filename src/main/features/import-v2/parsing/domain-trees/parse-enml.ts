import { fromHtml } from "hast-util-from-html";
import type { PlainRecord } from "../../../../../../shared/values.ts";
import type { ParsedTree } from "../parsed-tree.ts";
import type { SyntaxNode } from "../syntax-node.ts";
import type { EnmlNode } from "./enml-node.ts";
import { readEvernoteMarkup } from "./read-evernote-markup.ts";

/** Of an HTML tree: every kind of node has some of these. */
interface HtmlNode extends SyntaxNode {
  readonly tagName?: string;
  readonly properties?: Readonly<PlainRecord>;
  readonly children?: readonly HtmlNode[];
  readonly value?: string;
}

/** HTML knows only closing tags for the elements of Evernote: all text behind them would stand in them. */
const CLOSED_ELEMENT = /<(en-[a-z]+)((?:\s+[\w:-]+\s*=\s*(?:"[^"]*"|'[^']*'))*)\s*\/>/gi;

/** The markup of an Evernote note. */
export function parseEnml(text: string): ParsedTree {
  const html = fromHtml(text.replace(CLOSED_ELEMENT, "<$1$2></$1>"), { fragment: true });
  const converted = hastToEnmlAst(html as HtmlNode);
  const ast = converted && readEvernoteMarkup(converted);
  // Attachments are put beside the text, which a mere text has no room for.
  const isElement = ast?.type === "enmlElement";
  return { type: "ENMLAST", ast: isElement ? ast : divOf(ast ? [ast] : []), tool: "hast" };
}

export function hastToEnmlAst(node: HtmlNode): EnmlNode | null {
  const { type, tagName = "", value = "", properties = {}, children = [] } = node;
  if (type === "text") return { type: "enmlText", value };
  if (type !== "element" && type !== "root") return null;
  if (type === "root" && children.length === 1) return hastToEnmlAst(children[0]!);
  const converted = children.flatMap((child) => hastToEnmlAst(child) ?? []);
  if (type === "root") return divOf(converted);
  return {
    type: "enmlElement",
    name: tagName,
    ...(Object.keys(properties).length > 0 && { attributes: toAttributes(properties) }),
    ...(children.length > 0 && { children: converted }),
  };
}

function toAttributes({ className, ...attributes }: Readonly<PlainRecord>): PlainRecord {
  if (className === undefined) return attributes;
  return Array.isArray(className)
    ? { ...attributes, class: className.join(" ") }
    : { ...attributes, className };
}

const divOf = (children: readonly EnmlNode[]): EnmlNode => ({ type: "enmlElement", name: "div", children });
