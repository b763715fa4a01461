/*
 * Turns Evernote placeholders into media blocks first, then collects the sha256 of the media that
 * stand in the text, and flags the blocks beside the text that have the same one. Flagged blocks
 * stay in the list, so the order and number of blocks still fit the markers in the text.
 */
import { type PlainRecord, recordOf } from "../../values.ts";
import { type AnnotatedText, attributesOf } from "../annotated-text.ts";

const BESIDE_TEXT = "metadata";

/** Files stand where the text shows them, and not beside it as well. */
export function placeFiles(content: AnnotatedText, entities: readonly PlainRecord[]): AnnotatedText {
  const blocks = placeEvernoteFiles(content.blocks, entities);
  // This must read the blocks after the placeholders are resolved, or their files would be
  // missing. Files without a sha256 are left out, since two unknown ones would otherwise pass for
  // the same file.
  const placed = new Set(
    blocks
      .filter(({ type }) => type === "media")
      .map(attributesOf)
      .filter(({ source, sha256 }) => source !== BESIDE_TEXT && sha256 !== undefined)
      .map(({ sha256 }) => sha256),
  );
  return placed.size === 0
    ? content
    : { ...content, blocks: blocks.map((block) => markPlaced(block, placed)) };
}

/** The text of an Evernote note names them by the hash of their bytes. */
function placeEvernoteFiles(
  blocks: readonly PlainRecord[],
  entities: readonly PlainRecord[],
): readonly PlainRecord[] {
  if (!blocks.some(({ type }) => type === "evernote_media")) return blocks;
  // If two entities share a hash, the later one wins.
  const files = new Map(
    entities.map(({ entity_properties }) => {
      const file = recordOf(entity_properties);
      return [file.md5_hash, file] as const;
    }),
  );
  return blocks.map((block) => {
    const { hash } = attributesOf(block);
    const file =
      block.type === "evernote_media" && typeof hash === "string" ? files.get(hash.toLowerCase()) : undefined;
    // Without a resource_uri there is nothing to show, so the placeholder stays. Otherwise the
    // file's properties replace the attributes, and `parents` remains.
    return file?.resource_uri ? { ...block, type: "media", selfClosing: true, attributes: file } : block;
  });
}

function markPlaced(block: PlainRecord, placed: ReadonlySet<unknown>): PlainRecord {
  const attributes = attributesOf(block);
  // Only the copy beside the text is flagged, never the one that the text shows.
  const isPlaced = attributes.source === BESIDE_TEXT && placed.has(attributes.sha256);
  return isPlaced ? { ...block, attributes: { ...attributes, isPlaced } } : block;
}
