import type { Shape } from "../../../../shared/vocabulary/shapes.ts";
import type { DetectedBlock } from "../blocks/detected-block.ts";
import type { EnmlPropertyFlags } from "./block-facts.ts";

type Flag = keyof EnmlPropertyFlags;

const MEDIA_PATHS: readonly (readonly [Flag, Shape])[] = [
  ["hasImage", ["image"]],
  ["hasVideo", ["embed", "video"]],
  ["hasAudio", ["embed", "audio"]],
  ["hasPdf", ["embed", "pdf"]],
  ["hasDocument", ["embed", "file"]],
];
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
/** The words of all documents for the kinds of text. */
const STRUCTURE_WORDS: Readonly<Record<string, string>> = {
  ...{
    sequence: "paragraph",
    code: "code-block",
    quote: "blockquote",
    rule: "thematic-break",
    media: "file",
  },
};

export function buildContentShapePath(
  prefix: string,
  { node, structureType }: DetectedBlock,
  flags: EnmlPropertyFlags,
): Shape {
  const path = [prefix, "item"];
  const [, media] = (node.type === "enMedia" && MEDIA_PATHS.find(([flag]) => flags[flag])) || [];
  if (media) return [...path, ...media];
  return [
    ...path,
    STRUCTURE_WORDS[structureType] ?? structureType,
    ...getModifiersFromFlags(flags, structureType),
  ];
}

export function getModifiersFromFlags(flags: EnmlPropertyFlags, structureType: string): string[] {
  return MODIFIERS.filter(([flag]) => flags[flag])
    .map(([, modifier]) => modifier)
    .filter((modifier) => modifier !== "with-tasks" || structureType !== "tree");
}
