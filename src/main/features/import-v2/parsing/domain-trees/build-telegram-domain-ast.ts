import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";
import { buildPlainTextDomainAst } from "../build-plain-text-domain-ast.ts";
import type { ParsedTree } from "../parsed-tree.ts";
import { prepareBlockText } from "../prepare-block-text.ts";
import { type DomainNode, linkNode, parentNode, textNode } from "./tree-nodes.ts";

/** A part of a message with formatting of its own. */
export interface TelegramEntity {
  readonly type?: unknown;
  readonly text?: unknown;
  /** Of a link whose text is not its address. */
  readonly href?: unknown;
  /** Of code. */
  readonly language?: unknown;
}

/** A Telegram message with its formatting, which the export lists beside the text. */
export function buildTelegramDomainAst(text: string, metadata: PlainRecord | undefined): ParsedTree {
  const entities = entitiesOf(metadata?.original);
  // What happened in a chat is told by the importer alone.
  if (entities.length === 0) return buildPlainTextDomainAst(text, metadata);
  const described = { text: textBehind(entities, text) };
  const nodes = [...entities, described].flatMap((entity) => telegramEntityToNode(entity) ?? []);
  const ast = { type: "root", metadata, children: toBlocks(nodes) };
  return { type: "DomainAST", ast, tool: "custom", domain: "telegram" };
}

export function telegramEntityToNode({ type, text, href, language }: TelegramEntity): DomainNode | null {
  if (typeof text !== "string" || text === "") return null;
  switch (type) {
    case "link":
      return linkNode(text, textNode(text));
    case "text_link":
      return linkNode(typeof href === "string" ? href : text, textNode(text));
    case "bold":
      return parentNode("strong", textNode(text));
    case "italic":
      return parentNode("emphasis", textNode(text));
    case "strikethrough":
      return parentNode("delete", textNode(text));
    case "blockquote":
      return parentNode("blockquote", parentNode("paragraph", textNode(text)));
    case "code":
      return { type: "inlineCode", value: text };
    case "pre":
      return {
        type: text.trim().includes("\n") ? "code" : "inlineCode",
        value: text,
        ...(typeof language === "string" && language !== "" && { lang: language }),
      };
    default:
      return textNode(text);
  }
}

const BLOCK_TYPES: readonly string[] = ["blockquote", "code"];
const isBlock = (node: DomainNode | undefined): boolean => BLOCK_TYPES.includes(node?.type ?? "");

/** Quotations and code stand in lines of their own. What is written between them are paragraphs. */
function toBlocks(nodes: readonly DomainNode[]): DomainNode[] {
  const blocks: DomainNode[] = [];
  let words: DomainNode[] = [];
  const endParagraph = () => {
    if (words.length > 0) blocks.push(parentNode("paragraph", ...words));
    words = [];
  };
  for (const [index, node] of nodes.entries()) {
    if (isBlock(node)) {
      endParagraph();
      blocks.push(node);
    } else {
      const shown = withoutLineEnds(node, isBlock(nodes[index - 1]), isBlock(nodes[index + 1]));
      if (shown.value !== "") words.push(shown);
    }
  }
  endParagraph();
  return blocks;
}

/** The line breaks around a block would be empty lines. */
function withoutLineEnds(node: DomainNode, isBehindBlock: boolean, isBeforeBlock: boolean): DomainNode {
  if (node.type !== "text") return node;
  let value = String(node.value);
  if (isBehindBlock) value = value.replace(/^\n/, "");
  if (isBeforeBlock) value = value.replace(/\n$/, "");
  return textNode(value);
}

/** The importer tells below the words of a message what else it holds, such as a poll. */
function textBehind(entities: readonly TelegramEntity[], text: string): string {
  const texts = entities.map((entity) => (typeof entity.text === "string" ? entity.text : ""));
  const words = prepareBlockText(texts.join(""));
  return text.startsWith(words) ? text.slice(words.length) : "";
}

/** Older exports have them only in the text itself, between mere strings. */
function entitiesOf(message: unknown): readonly TelegramEntity[] {
  if (!isRecord(message)) return [];
  const parts: readonly unknown[] = [message.text_entities, message.text].find(Array.isArray) ?? [];
  return parts.flatMap((part): TelegramEntity[] => {
    if (typeof part === "string") return [{ type: "plain", text: part }];
    return isRecord(part) ? [part] : [];
  });
}
