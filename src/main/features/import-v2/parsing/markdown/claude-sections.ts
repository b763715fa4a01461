import type { Code } from "mdast";
import { visit } from "unist-util-visit";
import { protectText } from "../../../../../../shared/markdown/protected-text.ts";
import { ARTIFACT_TAG_NAMES } from "./claude-artifact-pass.ts";
import { THINKING_TAG_NAMES } from "./claude-thinking-pass.ts";
import { TOOL_USE_TAG_NAMES } from "./claude-tool-use-pass.ts";
import { markdownTree } from "./parse-markdown.ts";
import { openingTagPattern, sectionFinder, type TaggedSection } from "./tagged-sections.ts";

const TAG_NAMES = [...THINKING_TAG_NAMES, ...ARTIFACT_TAG_NAMES, ...TOOL_USE_TAG_NAMES];
const OPENING_TAG = openingTagPattern(TAG_NAMES);
const findSections = sectionFinder(TAG_NAMES);

/**
 * The text with its thoughts, artifacts and tool calls in a form that a markdown parser leaves in one piece, whatever it
 * would make of their blank lines, lists and tags.
 */
export function protectSections(text: string): string {
  return replaceSections(text, ({ start, end }) => {
    const hasOwnLines =
      (start === 0 || text[start - 1] === "\n") && (end === text.length || text[end] === "\n");
    const gap = hasOwnLines ? "\n\n" : "";
    return gap + protectText(text.slice(start, end)) + gap;
  });
}

/** What is said around them. */
export const withoutSections = (text: string): string => replaceSections(text, () => "");

function replaceSections(text: string, replace: (section: TaggedSection) => string): string {
  if (text.search(OPENING_TAG) < 0) return text;
  const isCode = codeTest(text);
  let result = "";
  let position = 0;
  for (const section of findSections(text, (offset) => !isCode(offset))) {
    result += text.slice(position, section.start) + replace(section);
    position = section.end;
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
