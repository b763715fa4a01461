import type { AnnotatedContent } from "../../content/content-tree.ts";

type Fields = Readonly<Record<string, unknown>>;

/** Puts the files of an Evernote note where its text names them, by the hash of their bytes. */
export function placeFiles(content: AnnotatedContent, entities: readonly Fields[]): AnnotatedContent {
  const files = new Map(
    entities.map(({ entity_properties }) => {
      const file = (entity_properties ?? {}) as Fields;
      return [file.md5_hash, file] as const;
    }),
  );
  const placed = new Set<unknown>();
  const blocks = content.blocks.map((block) => {
    const { type, attributes, ...rest } = block as Fields;
    const hash = type === "evernote_media" && (attributes as Fields).hash;
    const file = typeof hash === "string" ? files.get(hash.toLowerCase()) : undefined;
    if (!file?.resource_uri) return block;
    placed.add(file.sha256);
    return { ...rest, type: "media", selfClosing: true, attributes: file };
  });
  if (placed.size === 0) return content;
  return { ...content, blocks: blocks.map((block) => markPlaced(block as Fields, placed)) };
}

/** Beside the text, the file would be there a second time. */
function markPlaced(block: Fields, placed: ReadonlySet<unknown>): Fields {
  const attributes = (block.attributes ?? {}) as Fields;
  const isPlaced = attributes.source === "metadata" && placed.has(attributes.sha256);
  return isPlaced ? { ...block, attributes: { ...attributes, isPlaced } } : block;
}
