/*
 * Turns sections between thinking tags into `claudeThinking` nodes of a markdown tree. The factory
 * prepares one finder and one builder from its options, and the pass it returns uses both in three
 * rounds over the same tree, which it changes in place: HTML nodes, then whole paragraphs, then
 * the text that is left.
 */
import type { Literal } from "mdast";
import type { MarkdownPass } from "./markdown-pass.ts";
import type { RenderedNodeData } from "./rendered-node-data.ts";
import { replaceSectionParagraphs, replaceSections } from "./replace-sections.ts";
import { sectionFinder, type TaggedSection } from "./tagged-sections.ts";

export const THINKING_TAG_NAMES = ["thinking", "antThinking"] as const;

export interface ClaudeThinkingPassOptions {
  readonly tagNames?: readonly string[];
  /** Keeps the section as it was written. */
  readonly preserveRaw?: boolean;
}

export interface ClaudeThinkingNode extends Literal {
  type: "claudeThinking";
  data: RenderedNodeData & { tagName: string; raw?: string };
}

declare module "mdast" {
  interface RootContentMap {
    claudeThinking: ClaudeThinkingNode;
  }
}

export function claudeThinkingPass({
  tagNames = THINKING_TAG_NAMES,
  preserveRaw = false,
}: ClaudeThinkingPassOptions = {}): MarkdownPass {
  const findSections = sectionFinder(tagNames);
  const build = (section: TaggedSection) => toThinkingNode(section, preserveRaw);
  return (tree) => {
    replaceSections(tree, "html", findSections, build);
    // Must come before the round over text, which would find the same section and leave its node
    // inside the paragraph instead of in its place.
    replaceSectionParagraphs(tree, findSections, build);
    replaceSections(tree, "text", findSections, build);
  };
}

/**
 * The raw form is put together from the tag name and the untrimmed body, so attributes of the
 * opening tag are not in it.
 */
function toThinkingNode({ tagName, body }: TaggedSection, preserveRaw: boolean): ClaudeThinkingNode {
  return {
    type: "claudeThinking",
    value: body.trim(),
    data: {
      tagName,
      ...(preserveRaw && { raw: `<${tagName}>${body}</${tagName}>` }),
      hName: "div",
      hProperties: { className: ["claude-thinking"], "data-tag": tagName, "data-platform": "claude" },
    },
  };
}
