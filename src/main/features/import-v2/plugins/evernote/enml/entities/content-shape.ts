/*
 * Computes the path that classifies a block by its content, such as "document", "item", "heading",
 * "with-link". A block that is a single attachment gets a path of its media type; others get a
 * word for their structure, followed by modifiers from the flags.
 */
import type { Shape } from "../../../../shared/vocabulary/shapes.ts";
import type { DetectedBlock } from "../blocks/detected-block.ts";
import { isCodeBlock, withoutFormats } from "../blocks/visual-styling.ts";
import type { EnmlNode } from "../enml-node.ts";
import type { EnmlPropertyFlags } from "./block-facts.ts";

type Flag = keyof EnmlPropertyFlags;

/**
 * The first flag that is set wins. A PDF may also be flagged as a document, so hasPdf has to stand
 * before hasDocument.
 */
const MEDIA_PATHS: readonly (readonly [Flag, Shape])[] = [
  ["hasImage", ["image"]],
  ["hasVideo", ["embed", "video"]],
  ["hasAudio", ["embed", "audio"]],
  ["hasPdf", ["embed", "pdf"]],
  ["hasDocument", ["embed", "file"]],
];
/**
 * The modifiers come out in this order, whatever the order in the note.
 */
const MODIFIERS: readonly (readonly [Flag, string])[] = [
  ["hasCheckbox", "with-checkbox"],
  ["hasEncrypted", "encrypted"],
  ["hasHighlight", "highlighted"],
  ["hasCodeBlock", "with-code"],
  ["hasImage", "with-image"],
  ["hasVideo", "with-video"],
  ["hasAudio", "with-audio"],
  ["hasLink", "with-link"],
  ["hasTable", "with-table"],
  ["hasTaskGroup", "with-tasks"],
];
/** For elements that are no mere paragraphs. */
const STRUCTURE_WORDS: ReadonlyMap<string, string> = new Map([
  ...["h1", "h2", "h3", "h4", "h5", "h6"].map((name) => [name, "heading"] as const),
  ...["ul", "ol", "dl"].map((name) => [name, "list"] as const),
  ["table", "table"],
  ["pre", "code-block"],
  ["blockquote", "blockquote"],
  ["hr", "thematic-break"],
]);

export function buildContentShapePath(
  prefix: string,
  { node: formatted, structureType }: DetectedBlock,
  flags: EnmlPropertyFlags,
): Shape {
  const node = withoutFormats(formatted);
  // An attachment without any of these flags falls through to the word "file".
  const media = node.type === "enMedia" && MEDIA_PATHS.find(([flag]) => flags[flag]);
  const words = media ? media[1] : [structureWordOf(node), ...getModifiersFromFlags(flags, structureType)];
  return [prefix, "item", ...words];
}

function structureWordOf(node: EnmlNode): string {
  if (node.type === "enTaskGroup") return "task-group";
  if (node.type === "enMedia") return "file";
  if (node.type !== "enmlElement") return "paragraph";
  // The style is asked first: a div styled as code is a code block, though its name would make it
  // a paragraph.
  return isCodeBlock(node) ? "code-block" : (STRUCTURE_WORDS.get(node.name) ?? "paragraph");
}

/**
 * A block of structure "tree" is a task group already, so "with-tasks" would say it twice.
 */
export function getModifiersFromFlags(flags: EnmlPropertyFlags, structureType: string): string[] {
  return MODIFIERS.filter(([flag]) => flags[flag])
    .map(([, modifier]) => modifier)
    .filter((modifier) => modifier !== "with-tasks" || structureType !== "tree");
}
