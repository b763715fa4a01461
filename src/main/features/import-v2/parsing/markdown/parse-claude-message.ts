import type { Code } from "mdast";
import { visit } from "unist-util-visit";
import type { PlainRecord } from "../../../../libs/parse-record.ts";
import { protectText, unprotectPass } from "../../shared/markdown/protected-text.ts";
import type { ParsedTree } from "../parsed-tree.ts";
import { ARTIFACT_TAG_NAMES } from "./claude-artifact-pass.ts";
import { THINKING_TAG_NAMES } from "./claude-thinking-pass.ts";
import { TOOL_USE_TAG_NAMES } from "./claude-tool-use-pass.ts";
import type { MarkdownPass } from "./markdown-pass.ts";
import { markdownTree, parseMarkdown } from "./parse-markdown.ts";
import { openingTagPattern, sectionFinder } from "./tagged-sections.ts";

const TAG_NAMES = [...THINKING_TAG_NAMES, ...ARTIFACT_TAG_NAMES, ...TOOL_USE_TAG_NAMES];
const OPENING_TAG = openingTagPattern(TAG_NAMES);
const findSections = sectionFinder(TAG_NAMES);

/**
 * What stands between the tags of a section reaches the passes in one piece, whatever markdown would make of its blank
 * lines, lists and tags.
 */
export function parseClaudeMessage(
  text: string,
  _metadata: PlainRecord | undefined,
  passes: readonly MarkdownPass[],
): ParsedTree {
  const hasSections = text.search(OPENING_TAG) >= 0;
  const ast = hasSections
    ? parseMarkdown(protectSections(text), "gfm", [unprotectPass, ...passes])
    : parseMarkdown(text, "gfm", passes);
  return { type: "MDAST", ast, tool: "mdast" };
}

function protectSections(text: string): string {
  const isCode = codeTest(text);
  let result = "";
  let position = 0;
  for (const { start, end } of findSections(text, (offset) => !isCode(offset))) {
    const hasOwnLines =
      (start === 0 || text[start - 1] === "\n") && (end === text.length || text[end] === "\n");
    const gap = hasOwnLines ? "\n\n" : "";
    result += text.slice(position, start) + gap + protectText(text.slice(start, end)) + gap;
    position = end;
  }
  return result + text.slice(position);
}

/** A test whether places of the text lie in code. It takes them in ascending order. */
function codeTest(text: string): (offset: number) => boolean {
  const code: NonNullable<Code["position"]>[] = [];
  visit(markdownTree(text), ["code", "inlineCode"], ({ position }) => {
    if (position) code.push(position);
  });
  let next = 0;
  return (offset) => {
    while (next < code.length && code[next]!.end.offset! <= offset) next += 1;
    return next < code.length && code[next]!.start.offset! <= offset;
  };
}
