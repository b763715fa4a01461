/*
 * Turns one node of a markdown tree into blocks, chosen by the node's type. Leaves give one block,
 * while lists, items and quotes receive blockifyNode as an argument and call it for their
 * children, so the walk goes down to any depth. The state carries the source, the nesting and the
 * parent from level to level.
 */
import type { Blockquote, Definition, FootnoteDefinition, RootContent } from "mdast";
import { blockifyRootChildren } from "./blockify-root-children.ts";
import {
  createCalloutBlock,
  createCodeBlock,
  createFrontmatterBlock,
  createHeadingBlock,
  createHtmlBlock,
  createParagraphBlock,
  createTableBlock,
  createThematicBreakBlock,
} from "./leaf-blocks.ts";
import { createFlatListItemBlocks, createListBlocks } from "./list-blocks.ts";
import {
  type BlockifyMarkdownOptions,
  type BlockifyNode,
  createBlock,
  type MarkdownBlock,
  type WalkState,
  walkInto,
} from "./markdown-walk.ts";

/** The blocks of a node and of what lies in it. Inline nodes give none, and definitions only when asked for. */
export function blockifyNode(
  node: RootContent,
  state: WalkState,
  options: BlockifyMarkdownOptions,
): MarkdownBlock[] {
  switch (node.type) {
    case "yaml":
      return [createFrontmatterBlock(node, state, options)];
    case "heading":
      return [createHeadingBlock(node, state, options)];
    case "paragraph":
      return [createParagraphBlock(node, state, options)];
    case "code":
      return [createCodeBlock(node, state, options)];
    case "table":
      return [createTableBlock(node, state, options)];
    case "thematicBreak":
      return [createThematicBreakBlock(node, state, options)];
    case "html":
      return [createHtmlBlock(node, state, options)];
    case "obsidianCallout":
      return [createCalloutBlock(node, state, options)];
    case "list":
      // Met only in trees whose lists weren't flattened; otherwise the items come here by
      // themselves.
      return createListBlocks(node, state, options, blockifyNode);
    case "listItem":
      return createFlatListItemBlocks(node, state, options, blockifyNode);
    case "blockquote":
      return createBlockquoteBlocks(node, state, options, blockifyNode);
    case "definition":
    case "footnoteDefinition":
      return options.includeDefinitions ? [createDefinitionBlock(node, state, options)] : [];
    default:
      return [];
  }
}

function createDefinitionBlock(
  node: Definition | FootnoteDefinition,
  state: WalkState,
  options: BlockifyMarkdownOptions,
): MarkdownBlock {
  // Keeps the definition as it was written, so it becomes a paragraph like '[x]: <a b.png> "T"'.
  const content = state.source.rawOf(node, state.nesting);
  const block = createBlock("paragraph", { content, node }, state, options);
  // References to a footnote name the uid of its block, so the block has to be reported. Without
  // collected definitions there is nobody to tell.
  if (node.type === "footnoteDefinition") state.definitions?.noteFootnote(node.identifier, block);
  return block;
}

export function createBlockquoteBlocks(
  quote: Blockquote,
  state: WalkState,
  options: BlockifyMarkdownOptions,
  blockify: BlockifyNode,
): MarkdownBlock[] {
  // The raw text keeps the quote's own marks; the content below is without them.
  const rawContent = state.source.rawOf(quote, state.nesting);
  const content = state.source.rawInside(quote, state.nesting);
  const block = createBlock(
    "blockquote",
    { content, raw: rawContent, metadata: { rawContent }, node: quote },
    state,
    options,
  );
  // The block must exist before its children are walked, since they are placed under it. Parents
  // thus come first.
  return [block, ...blockifyRootChildren(quote.children, walkInto(block, state), options, blockify)];
}
