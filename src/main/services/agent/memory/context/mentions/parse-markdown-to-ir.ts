import type { Nodes } from "mdast";
import { fromMarkdown } from "mdast-util-from-markdown";
import {
  MESSAGE_IR_VERSION,
  type MessageIR,
  MessageIRSchema,
} from "../../../../../../../shared/agent/message-ir.ts";
import { hasTooMuchMarkup } from "../../../../../../../shared/markdown/has-too-much-markup.ts";

/** A place in an answer that points at a block. */
interface MentionSpan {
  readonly start: number;
  /** Behind its last character. */
  readonly end: number;
  readonly id: string;
  readonly title?: string;
}

type IRNode = MessageIR["nodes"][number];

const MAY_MENTION = /kestrune:\/\/block\/|\{\{block:/;
const BLOCK_LINK = /^kestrune:\/\/block\/(?<id>\d+)$/;
const BLOCK_TOKEN = /\{\{block:(?<id>\d+)\}\}/g;

/**
 * Divides an answer into its text and the blocks that it points at. Those count as validated that the model has read;
 * without a list of these, all do. Whatever can't be understood stays text.
 */
export function parseMarkdownToIR(text: string, validatedBlockIds?: ReadonlySet<string>): MessageIR {
  try {
    const mentions = collectMentionSpans(text).filter(({ id }) => Number(id) > 0);
    const nodes = buildNodes(text, mentions, validatedBlockIds);
    return MessageIRSchema.parse({ version: MESSAGE_IR_VERSION, nodes });
  } catch {
    return { version: MESSAGE_IR_VERSION, nodes: [{ kind: "text", content: text }] };
  }
}

export function countUnvalidatedMentions({ nodes }: MessageIR): number {
  return nodes.filter((node) => node.kind === "inline" && !node.validated).length;
}

function collectMentionSpans(text: string): MentionSpan[] {
  if (!MAY_MENTION.test(text) || hasTooMuchMarkup(text)) return [];
  // The parser drops a byte order mark, and would count all that follows from one place too early.
  return findMentions(fromMarkdown(text.replace(/^\uFEFF/, " ")), text, false);
}

/** In the order of the text. Code has no text within, and a heading only links. */
function findMentions(node: Nodes, text: string, isInHeading: boolean): MentionSpan[] {
  const start = node.position?.start.offset;
  const end = node.position?.end.offset;
  if (start !== undefined && end !== undefined) {
    const id = node.type === "link" && BLOCK_LINK.exec(node.url)?.groups?.id;
    if (id) {
      const title = plainTextOf(node);
      return [{ start, end, id, ...(title && { title }) }];
    }
    // What the parser has read differs from what is written: entities are shorter.
    if (node.type === "text" && !isInHeading) return findTokens(text.slice(start, end), start);
  }
  if (!("children" in node)) return [];
  return node.children.flatMap((child) => findMentions(child, text, isInHeading || node.type === "heading"));
}

function findTokens(source: string, offset: number): MentionSpan[] {
  return [...source.matchAll(BLOCK_TOKEN)].map(({ 0: token, index, groups }) => ({
    start: offset + index,
    end: offset + index + token.length,
    id: groups!.id!,
  }));
}

function plainTextOf(node: Nodes): string {
  if (node.type === "text" || node.type === "inlineCode" || node.type === "code") return node.value;
  return "children" in node ? node.children.map(plainTextOf).join("") : "";
}

function buildNodes(
  text: string,
  mentions: readonly MentionSpan[],
  validatedBlockIds: ReadonlySet<string> | undefined,
): IRNode[] {
  const nodes: IRNode[] = [];
  let cursor = 0;
  const addTextUntil = (end: number) => {
    if (end > cursor) nodes.push({ kind: "text", content: text.slice(cursor, end) });
  };
  for (const { start, end, id, title } of mentions) {
    addTextUntil(start);
    const validated = validatedBlockIds?.has(id) ?? true;
    nodes.push({ kind: "inline", entityType: "block", id, snapshot: title ? { title } : {}, validated });
    cursor = end;
  }
  addTextUntil(text.length);
  return nodes;
}
