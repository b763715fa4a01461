/*
 * Parses a Claude message into a tree in which thoughts, artifacts and tool calls survive as
 * units. Sections are protected in the source before parsing and restored in the tree afterwards;
 * a message without sections goes straight to the parser.
 */
import type { Root } from "mdast";
import { visit } from "unist-util-visit";
import { unprotectPass } from "../../../../../../shared/markdown/protected-text.ts";
import type { PlainRecord } from "../../../../../../shared/values.ts";
import type { ParsedTree } from "../parsed-tree.ts";
import { artifactText } from "./claude-section-text.ts";
import { protectSections } from "./claude-sections.ts";
import type { MarkdownPass } from "./markdown-pass.ts";
import { parseMarkdown } from "./parse-markdown.ts";

export function parseClaudeMessage(
  text: string,
  _metadata: PlainRecord | undefined,
  passes: readonly MarkdownPass[],
): ParsedTree {
  const source = protectSections(text);
  if (source === text) return { type: "MDAST", ast: parseMarkdown(text, "gfm", passes), tool: "mdast" };
  // The order matters: the given passes can find tags only once the text is unprotected, and
  // artifacts can be filled only once a pass has made their nodes.
  return {
    type: "MDAST",
    ast: parseMarkdown(source, "gfm", [unprotectPass, ...passes, fillArtifacts]),
    tool: "mdast",
  };
}

/** Thoughts and tool calls stand in their annotations. Without this, nothing would be left to read of an artifact. */
function fillArtifacts(tree: Root): void {
  visit(tree, "claudeArtifact", (node) => {
    const { artifactType, language } = node.data;
    Object.assign(node, { children: artifactText(node.value, artifactType, language) });
  });
}
