/*
 * Wraps a text in a one-paragraph tree without reading markup in it; an empty text gives a root
 * without children.
 */
import type { PlainRecord } from "../../../../../shared/values.ts";
import type { ParsedTree } from "./parsed-tree.ts";

/** One paragraph with the whole text. */
export function buildPlainTextDomainAst(text: string, metadata: PlainRecord = {}): ParsedTree {
  const paragraphs = text ? [{ type: "paragraph", children: [{ type: "text", value: text }] }] : [];
  const ast = { type: "root", metadata, children: paragraphs };
  return { type: "DomainAST", ast, tool: "custom" };
}
