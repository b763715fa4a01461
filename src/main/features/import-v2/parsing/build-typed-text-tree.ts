import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
import { cutTypedText, type TypedPart } from "../shared/markdown/typed-text.ts";
import type { SyntaxNode } from "./syntax-node.ts";

/** Whether a person typed the text into a conversation. It is no markdown: most of its signs mean themselves. */
export function isTypedText(metadata: PlainRecord | undefined): boolean {
  const source = metadata?.processed_data;
  if (!isRecord(source)) return false;
  // Each source has its own way to say it.
  return source.blockType === "user_text" || source.author_role === "user" || source.sender === "human";
}

/** The text as it was typed. Only fenced code is shown as what it is. */
export function buildTypedTextTree(text: string): SyntaxNode {
  return { type: "root", children: cutTypedText(text).map(toNode) };
}

function toNode({ text, language }: TypedPart): SyntaxNode {
  if (language === null)
    return { type: "paragraph", children: [{ type: "text", value: text } as SyntaxNode] };
  const [, ...lines] = text.split("\n");
  if (/^\s*[`~]{3,}$/.test(lines.at(-1) ?? "")) lines.pop();
  return { type: "code", lang: language, value: lines.join("\n") } as SyntaxNode;
}
