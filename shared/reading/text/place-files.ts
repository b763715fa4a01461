import { type PlainRecord, recordOf } from "../../values.ts";
import { type AnnotatedText, attributesOf } from "../annotated-text.ts";

/** Puts the files of an Evernote note where its text names them, by the hash of their bytes. */
export function placeFiles(content: AnnotatedText, entities: readonly PlainRecord[]): AnnotatedText {
  if (!content.blocks.some(({ type }) => type === "evernote_media")) return content;
  const files = new Map(
    entities.map(({ entity_properties }) => {
      const file = recordOf(entity_properties);
      return [file.md5_hash, file] as const;
    }),
  );
  const placed = new Set<unknown>();
  const blocks = content.blocks.map((block) => {
    const { hash } = attributesOf(block);
    const file =
      block.type === "evernote_media" && typeof hash === "string" ? files.get(hash.toLowerCase()) : undefined;
    if (!file?.resource_uri) return block;
    placed.add(file.sha256);
    return { ...block, type: "media", selfClosing: true, attributes: file };
  });
  return { ...content, blocks: blocks.map((block) => markPlaced(block, placed)) };
}

/** Beside the text, the file would be there a second time. */
function markPlaced(block: PlainRecord, placed: ReadonlySet<unknown>): PlainRecord {
  const attributes = attributesOf(block);
  const isPlaced = attributes.source === "metadata" && placed.has(attributes.sha256);
  return isPlaced ? { ...block, attributes: { ...attributes, isPlaced } } : block;
}
