import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
import type { BlockTreeNode } from "../vault/block-tree.ts";
import { blocksOf } from "./blocks-of.ts";
import { blockTypeOf, entityOf, listIn, originalOf, propertiesOf, recordIn } from "./read-metadata.ts";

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

const blocksOfVariant =
  (variant: string): CountIn =>
  (node) =>
    Number(entityOf(node).variant === variant);

/** A link whose text changes its look has several entities. */
const linkedAddresses: CountIn = ({ metadata }) => {
  const components = listIn(metadata, "component_entities").filter(isRecord);
  const links = components.filter(({ entity_type }) => entity_type === "Bookmark");
  return new Set(links.map((link) => recordIn(link, "entity_properties").url)).size;
};

const listed =
  (property: string): CountIn =>
  (node) =>
    listIn(propertiesOf(node), property).length;

/** Of messages whose source tells what each part of their text is. */
const textParts =
  (...types: readonly unknown[]): CountIn =>
  (node) =>
    listIn(originalOf(node), "text").filter((part) => isRecord(part) && types.includes(part.type)).length;

/** A turn of several paragraphs has as many blocks. The first one tells the time. */
const turnsBegun: CountIn = ({ metadata }) =>
  Number(recordIn(metadata, "processed_data").timestamp !== undefined);

/** What no sign in a text shows: the vault tells it beside the text. */
const COUNTERS: Readonly<Record<string, CountIn>> = {
  image: componentsOfType("Image"),
  hyperlink: linkedAddresses,
  table: blocksOfType("table"),
  list_item: blocksOfType("listItem"),
  ...Object.fromEntries([1, 2, 3, 4, 5, 6].map((level) => [`heading_${level}`, headingsOfLevel(level)])),
  thinking_block: blocksOfVariant("thinking"),
  tool_use: blocksOfVariant("tool-use"),
  speaker_turn: turnsBegun,
  timestamp_marker: turnsBegun,
  highlight_count: (node) => Number(entityOf(node).type === "Highlight"),
  note_count: (node) => Number(blockTypeOf(node) === "note" && node.block.content.trim() !== ""),
  hashtag: listed("hashtags"),
  mention: listed("mentions"),
  // An archive of X is asked for those of its posts alone.
  url: (node) => (entityOf(node).type === "Post" ? listed("urls")(node) : 0),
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
    ? (node: BlockTreeNode) => Number(String(propertiesOf(node).color).trim().toLowerCase() === color)
    : COUNTERS[element];
  if (!countIn) return undefined;
  return records.reduce(
    (sum, record) => sum + blocksOf(record).reduce((below, node) => below + countIn(node), 0),
    0,
  );
}
