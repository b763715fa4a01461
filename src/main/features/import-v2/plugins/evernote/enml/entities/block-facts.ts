/*
 * Collects for each block which features, styles, media and words it holds. One pass over the
 * blocks walks the nodes that belong to each block alone, then a stack hands the finished facts of
 * an inner block to the one around it. The facts are changed in place, so those of a block are
 * complete only when the whole pass is over.
 */
import { DEFAULT_PROPERTY_FLAGS, type PropertyFlags } from "../../../../shared/vocabulary/property-flags.ts";
import { attachmentTypeFromMime } from "../../enex/attachment-names.ts";
import { type EnexCssProperties, extractCssProperties } from "../../notes/extract-css-properties.ts";
import type { ResourceMap } from "../../notes/link-resources.ts";
import type { DetectedBlock } from "../blocks/detected-block.ts";
import { childrenOf, type EnmlElement, type EnmlNode, styleOf } from "../enml-node.ts";
import { WordCounter } from "./word-counter.ts";

export interface EnmlPropertyFlags extends PropertyFlags {
  hasPdf: boolean;
  hasCheckbox: boolean;
  hasEncrypted: boolean;
  hasTaskGroup: boolean;
  hasTable: boolean;
  hasHighlight: boolean;
}

/** What a block holds, with all blocks in it. */
export interface BlockFacts {
  readonly flags: EnmlPropertyFlags;
  readonly cssProperties: EnexCssProperties;
  /** As written, and in order. */
  readonly mediaHashes: string[];
  readonly words: WordCounter;
  /**
   * One open box is enough, however many others are checked.
   */
  hasUncheckedBox: boolean;
}

export const createBlockFacts = (): BlockFacts => ({
  flags: {
    ...DEFAULT_PROPERTY_FLAGS,
    hasPdf: false,
    hasCheckbox: false,
    hasEncrypted: false,
    hasTaskGroup: false,
    hasTable: false,
    hasHighlight: false,
  },
  cssProperties: {},
  mediaHashes: [],
  words: new WordCounter(),
  hasUncheckedBox: false,
});

/** Looks at each node of a body once: a block adds what it holds to the block around it. */
export function gatherBlockFacts(
  blocks: readonly DetectedBlock[],
  resources: ResourceMap,
): ReadonlyMap<DetectedBlock, BlockFacts> {
  const facts = new Map<DetectedBlock, BlockFacts>();
  // The chain of blocks from the outermost to the current one.
  const open: DetectedBlock[] = [];
  const close = () => {
    const inner = facts.get(open.pop()!)!;
    const outer = open.at(-1);
    if (outer) absorb(facts.get(outer)!, inner);
  };
  for (const block of blocks) {
    // Blocks must come parent first, each followed by its descendants. For root, A, A1 in A, then
    // B in root, the arrival of B closes A1 into A and A into root. If a parent were not on the
    // stack, this loop would find no end.
    while (open.at(-1) !== block.parent) close();
    const own = createBlockFacts();
    traverseNode(block.node, own, resources, block.childBlockBoundaries);
    facts.set(block, own);
    open.push(block);
  }
  // The last chain has no successor that would close it, and the root gets its final sums only
  // here.
  while (open.length > 0) close();
  return facts;
}

function absorb(outer: BlockFacts, inner: BlockFacts): void {
  for (const name of Object.keys(outer.flags) as (keyof EnmlPropertyFlags)[]) {
    // A flag once set stays set: inner blocks can add features but not take them away.
    outer.flags[name] ||= inner.flags[name];
  }
  // Where both have the same property, the value of the inner block wins.
  Object.assign(outer.cssProperties, inner.cssProperties);
  for (const hash of inner.mediaHashes) outer.mediaHashes.push(hash);
  outer.words.absorb(inner.words);
  outer.hasUncheckedBox ||= inner.hasUncheckedBox;
}

function traverseNode(
  node: EnmlNode,
  facts: BlockFacts,
  resources: ResourceMap,
  leftOut: ReadonlySet<EnmlNode>,
): void {
  const { flags, words } = facts;
  words.passEdge(node);
  if (node.type === "enmlText") words.addText(node.value);
  else if (node.type === "enmlElement") readElement(node, facts);
  else if (node.type === "enCrypt") flags.hasEncrypted = true;
  else if (node.type === "enTaskGroup") flags.hasTaskGroup = true;
  else if (node.type === "enTodo") noteCheckbox(facts, node.checked);
  else if (node.type === "enMedia") {
    // The list keeps the hash as written, but the lookup needs it in lower case.
    facts.mediaHashes.push(node.attributes.hash);
    checkMediaFlags(resources.get(node.attributes.hash.toLowerCase())?.data.mime, flags);
  }
  for (const child of childrenOf(node)) {
    // Children that are blocks themselves are walked in their own turn. Without this check their
    // words would be counted here and again in absorb.
    if (!leftOut.has(child)) traverseNode(child, facts, resources, leftOut);
  }
  words.passEdge(node);
}

function readElement(element: EnmlElement, facts: BlockFacts): void {
  const cssProperties = extractCssProperties(styleOf(element));
  Object.assign(facts.cssProperties, cssProperties);
  checkElementFlags(element, facts.flags, cssProperties);
  // Checklists of newer notes.
  const [, isChecked] = /--en-checked:\s*(true|false)/.exec(styleOf(element)) ?? [];
  // The match is a string, so "false" passes this test as well and is noted as an unchecked box.
  // Only a missing property is skipped.
  if (isChecked) noteCheckbox(facts, isChecked === "true");
}

function checkElementFlags(
  { name, attributes }: EnmlElement,
  flags: EnmlPropertyFlags,
  { enHighlight, enCodeblock, enTaskGroup }: EnexCssProperties,
): void {
  if (name === "a" && attributes?.href) flags.hasLink = true;
  if (name === "table") flags.hasTable = true;
  if (name === "pre" || enCodeblock) flags.hasCodeBlock = true;
  if (enHighlight) flags.hasHighlight = true;
  if (enTaskGroup) flags.hasTaskGroup = true;
}

function noteCheckbox(facts: BlockFacts, isChecked: boolean): void {
  facts.flags.hasCheckbox = true;
  facts.hasUncheckedBox ||= !isChecked;
}

function checkMediaFlags(mimeType: string | undefined, flags: EnmlPropertyFlags): void {
  // No resource belongs to the hash: the block then doesn't count as having an attachment.
  if (mimeType === undefined) return;
  flags.hasAttachments = true;
  const type = attachmentTypeFromMime(mimeType);
  if (type === "image") flags.hasImage = true;
  else if (type === "video") flags.hasVideo = true;
  else if (type === "audio") flags.hasAudio = true;
  else if (type === "document") flags.hasDocument = true;
  // Set in addition to the flag of the type above, so a PDF can bear two flags.
  if (mimeType === "application/pdf") flags.hasPdf = true;
}
