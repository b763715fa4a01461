/*
 * Makes single blocks out of parsed nodes, and the block of the whole text. Most functions cut the
 * node's source with rawOf, add metadata of their own and leave id, order and parent to
 * createBlock, which takes the last of `state.containers` as the parent. Headings alone change
 * that stack, so blocks must be made in the order of the text.
 */
import type { Code, Heading, Html, Paragraph, Table, ThematicBreak, Yaml } from "mdast";
import type { CalloutNode } from "./callout-node.ts";
import { fenceCode } from "./fence-code.ts";
import {
  type BlockifyMarkdownOptions,
  blockTimes,
  createBlock,
  type MarkdownBlock,
  type WalkState,
} from "./markdown-walk.ts";
import { plainText } from "./plain-text.ts";
import { resourcePathOf } from "./resource-path-of.ts";

type Options = BlockifyMarkdownOptions;

/** The block of the whole text. */
export function createFileRootBlock(title: string, options: Options): MarkdownBlock {
  // startWalk opens its first container with the same id, so the top blocks lie under this one.
  const { noteId } = options.stableIdContext;
  return {
    source_uid: noteId,
    content: title,
    ...blockTimes(options),
    structure_type: "sequence",
    is_boundary: true,
    is_entry: true,
    container: null,
    sequence: -1,
    metadata: { blockType: "file", idPath: [noteId] },
  };
}

export function createFrontmatterBlock({ value }: Yaml, state: WalkState, options: Options): MarkdownBlock {
  return createBlock("frontmatter", { content: `---\n${value}\n---` }, state, options);
}

/** Closes the headings that are not above the new one, and opens it. */
export function createHeadingBlock(node: Heading, state: WalkState, options: Options): MarkdownBlock {
  const { containers, nesting } = state;
  const { depth } = node;
  // With headings of depth 1 and 2 open, a new one of depth 2 closes only the second. The first
  // entry stays, as createBlock needs a parent.
  while (containers.length > 1 && containers.at(-1)!.depth >= depth) containers.pop();
  const content = state.source.rawOf(node, nesting);
  const metadata = { depth, ...resourcePathOf(content, options) };
  const block = createBlock("heading", { content, metadata, node }, state, options);
  // Pushed after createBlock has read the stack, so that the heading lies under the one above it
  // and what follows lies under the heading.
  containers.push({ uid: block.source_uid, idPath: block.metadata.idPath, depth });
  return block;
}

export function createParagraphBlock(node: Paragraph, state: WalkState, options: Options): MarkdownBlock {
  const content = state.source.rawOf(node, state.nesting);
  const metadata = resourcePathOf(content, options);
  return createBlock("paragraph", { content, metadata, node }, state, options);
}

export function createHtmlBlock(node: Html, state: WalkState, options: Options): MarkdownBlock {
  return createBlock("html", { content: state.source.rawOf(node, state.nesting) }, state, options);
}

export function createCodeBlock(node: Code, state: WalkState, options: Options): MarkdownBlock {
  const content = rawCode(node, state);
  const metadata = { language: node.lang ?? "", ...resourcePathOf(content, options) };
  return createBlock("code", { content, metadata }, state, options);
}

/**
 * A fence loses its own indentation; other code stays as written, unless it has a language and
 * begins with `<`.
 */
function rawCode(node: Code, { source, nesting }: WalkState): string {
  const raw = source.rawOf(node, nesting);
  if (/^[`~]/.test(raw)) return source.rawFence(node);
  // Code that was merged out of HTML has no fence in the source.
  return /^[ \t]*</.test(raw) && node.lang ? fenceCode(node.value, node.lang) : raw;
}

export function createTableBlock(node: Table, state: WalkState, options: Options): MarkdownBlock {
  const content = state.source.rawOf(node, state.nesting);
  // Rows `a | b` and `1 | 2` give the headers ["a", "b"] and the rows [["1", "2"]].
  const [headers = [], ...rows] = node.children.map((row) => row.children.map(plainText));
  const metadata = { parsed: { headers, rows }, ...resourcePathOf(content, options) };
  return createBlock("table", { content, metadata, node }, state, options);
}

export function createThematicBreakBlock(
  _node: ThematicBreak,
  state: WalkState,
  options: Options,
): MarkdownBlock {
  // `***` and `___` become `---` too; equal ones under one parent get ids that differ by a
  // counter.
  return createBlock("thematicBreak", { content: "---" }, state, options);
}

export function createCalloutBlock(node: CalloutNode, state: WalkState, options: Options): MarkdownBlock {
  const rawContent = state.source.rawOf(node, state.nesting);
  const texts = node.children.map(plainText).filter((text) => text !== "");
  const metadata = { rawContent, ...node.data };
  const content = texts.join("\n\n");
  // The id follows from the source and not from the plain text, so equal texts with other markup
  // count as different blocks.
  return createBlock("callout", { content, raw: rawContent, metadata, node }, state, options);
}
