/*
 * Turns the JSON that Claude exchanged with a tool into a small tree under a claudeRoot node. The
 * parsed record is tried as an artifact command first, then as a letter, and what is neither goes
 * to toolText. Artifacts and letters both end as one claudeArtifact node, whose children hold the
 * written text, a diff of the replaced passage, or both.
 */
import type { RootContent } from "mdast";
import { filledTextOf, isRecord, type PlainRecord, parseRecord } from "../../../../../shared/values.ts";
import { type Letter, readLetter } from "../shared/read-letter.ts";
import { artifactText, codeNode, toolText } from "./markdown/claude-section-text.ts";
import type { SyntaxNode } from "./syntax-node.ts";

const TOOL_BLOCK_TYPES: ReadonlySet<unknown> = new Set(["assistant_tool_use", "assistant_tool_result"]);

/** Whether Claude handed the text to a tool, or got it back. */
export function isToolText(metadata: PlainRecord | undefined): boolean {
  const source = metadata?.processed_data;
  return isRecord(source) && source.datasource === "claude" && TOOL_BLOCK_TYPES.has(source.blockType);
}

/**
 * Such a text is mostly JSON, in which whole documents are one line. This is what it says; nothing for a text that is no
 * record.
 */
export function buildToolTextTree(json: string): SyntaxNode | undefined {
  const fields = parseRecord(json);
  if (!fields) return undefined;
  return { type: "claudeRoot", children: readFields(fields) } as SyntaxNode;
}

function readFields(fields: PlainRecord): (SyntaxNode | RootContent)[] {
  // The artifact test comes first, so a record that readLetter would accept as well keeps its id
  // and type.
  if (isArtifact(fields)) return [toArtifactNode(fields)];
  const letter = readLetter(fields);
  return letter ? [toLetterNode(letter)] : toolText(fields);
}

/** It is read like an artifact: those were the way to write one before. */
function toLetterNode({ fileName, text, before, after }: Letter): SyntaxNode {
  // Without a text just the replaced passage is known, so the node holds a diff, is an "update"
  // and has no artifactType.
  if (text === undefined) {
    const children = [codeNode(toDiff(before, after), "diff")];
    return { type: "claudeArtifact", title: fileName, command: "update", children } as SyntaxNode;
  }
  const isPlain = /\.txt$/i.test(fileName);
  const artifactType = isPlain ? "text/plain" : "text/markdown";
  const children = isPlain
    ? [{ type: "paragraph", children: [{ type: "text", value: text }] }]
    : artifactText(text, artifactType);
  return { type: "claudeArtifact", title: fileName, artifactType, command: "create", children } as SyntaxNode;
}

const ARTIFACT_COMMANDS: ReadonlySet<unknown> = new Set(["create", "rewrite", "update"]);

const isArtifact = ({ id, command }: PlainRecord): boolean =>
  typeof id === "string" && ARTIFACT_COMMANDS.has(command);

function toArtifactNode({ id, type, title, language, command, ...texts }: PlainRecord): SyntaxNode {
  const [content, before, after] = [texts.content, texts.old_str, texts.new_str].map(filledTextOf);
  const children: RootContent[] = content
    ? artifactText(content, filledTextOf(type), filledTextOf(language))
    : [];
  // A record may have both content and a replaced passage; the diff then follows the content.
  if (before || after) children.push(codeNode(toDiff(before, after), "diff"));
  const fields = { artifactId: id, artifactType: type, title, language, command };
  return { type: "claudeArtifact", ...fields, children } as SyntaxNode;
}

/**
 * Puts all old lines before all new ones, without looking for lines in common: "a\nb" and "a\nc"
 * give "-a", "-b", "+a", "+c". An empty text gives no lines, where split alone would leave one
 * bare sign.
 */
function toDiff(before: string | undefined, after: string | undefined): string {
  const mark = (text: string | undefined, sign: string) =>
    text ? text.split("\n").map((line) => sign + line) : [];
  return [...mark(before, "-"), ...mark(after, "+")].join("\n");
}
