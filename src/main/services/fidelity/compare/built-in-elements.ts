import { isRecord, type PlainRecord } from "../../../libs/parse-record.ts";
import type { BlockTreeNode } from "../vault/block-tree.ts";
import { blocksOf } from "./blocks-of.ts";
import { blockTypeOf, entityOf, listIn, originalOf, propertiesOf } from "./read-metadata.ts";

type CountIn = (node: BlockTreeNode) => number;

const blocksOfType =
  (type: string): CountIn =>
  (node) =>
    Number(blockTypeOf(node) === type);

const headingsOfLevel =
  (level: number): CountIn =>
  (node) =>
    Number(blockTypeOf(node) === "heading" && node.metadata.depth === level);

const componentsWhere =
  (isWanted: (component: PlainRecord) => boolean): CountIn =>
  ({ metadata }) =>
    listIn(metadata, "component_entities").filter((component) => isRecord(component) && isWanted(component))
      .length;

const componentsOfType = (...types: readonly unknown[]): CountIn =>
  componentsWhere(({ entity_type }) => types.includes(entity_type));

const componentsOfSubtype = (subtype: string): CountIn =>
  componentsWhere(({ entity_subtype }) => entity_subtype === subtype);

const listed =
  (property: string): CountIn =>
  (node) =>
    listIn(propertiesOf(node), property).length;

/** Of messages whose source tells what each part of their text is. */
const textParts =
  (...types: readonly unknown[]): CountIn =>
  (node) =>
    listIn(originalOf(node), "text").filter((part) => isRecord(part) && types.includes(part.type)).length;

/** What no sign in a text shows: the vault tells it beside the text. */
const COUNTERS: Readonly<Record<string, CountIn>> = {
  image: componentsOfType("Image"),
  hyperlink: componentsOfType("Bookmark"),
  table: blocksOfType("table"),
  list_item: blocksOfType("listItem"),
  ...Object.fromEntries([1, 2, 3, 4, 5, 6].map((level) => [`heading_${level}`, headingsOfLevel(level)])),
  thinking_block: componentsOfSubtype("claude-thinking"),
  tool_use: componentsOfSubtype("claude-tool"),
  speaker_turn: blocksOfType("segment"),
  timestamp_marker: blocksOfType("segment"),
  highlight_count: (node) => Number(entityOf(node).type === "Highlight"),
  note_count: blocksOfType("note"),
  hashtag: listed("hashtags"),
  mention: listed("mentions"),
  media_count: componentsOfType("Image", "Video", "Audio", "File", "Pdf"),
  forwarded_count: (node) => Number(propertiesOf(node).forwarded_from !== undefined),
  sticker_count: (node) => Number(originalOf(node).sticker_emoji != null),
  mention_count: textParts("mention"),
  hashtag_count: textParts("hashtag"),
  code_count: textParts("pre", "code"),
  url_count: textParts("link", "text_link"),
};

/** Nothing for an element that the vault doesn't tell. */
export function countBuiltIn(element: string, records: readonly BlockTreeNode[]): number | undefined {
  const color = /^color_(.+)/.exec(element)?.[1];
  const countIn = color
    ? (node: BlockTreeNode) => Number(propertiesOf(node).color === color)
    : COUNTERS[element];
  if (!countIn) return undefined;
  return records.reduce(
    (sum, record) => sum + blocksOf(record).reduce((below, node) => below + countIn(node), 0),
    0,
  );
}
