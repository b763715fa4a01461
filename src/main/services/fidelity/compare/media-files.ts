import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
import type { BlockTreeNode } from "../vault/block-tree.ts";
import { blocksOf } from "./blocks-of.ts";
import { entityOf, firstText, listIn, recordIn } from "./read-metadata.ts";

export type MediaKind = "image" | "audio" | "video" | "file";

/** A picture or another file that a block shows or has attached. */
export interface MediaFile {
  kind: MediaKind;
}

const ENTITY_KINDS: ReadonlyMap<unknown, MediaKind> = new Map([
  ...(["Image", "Audio", "Video"] as const).map((type) => [type, type.toLowerCase() as MediaKind] as const),
  ...["File", "Pdf", "Attachment"].map((type) => [type, "file"] as const),
]);
const KIND_BY_EXTENSION: readonly (readonly [MediaKind, RegExp])[] = [
  ["image", /\.(?:avif|bmp|gif|heic|heif|ico|jpe?g|png|svg|tiff?|webp)$/i],
  ["audio", /\.(?:aac|aiff?|amr|caf|flac|m4a|mp3|oga|ogg|opus|wav|wma)$/i],
  ["video", /\.(?:3gp|avi|m4v|mkv|mov|mp4|mpe?g|ogv|webm|wmv)$/i],
];
const MESSAGE_TYPES: ReadonlySet<unknown> = new Set(["Turn", "Message"]);

/**
 * The files of a record. The blocks within a note repeat those of one another, while the same picture in two messages was
 * sent twice.
 */
export function mediaFilesIn(record: BlockTreeNode): MediaFile[] {
  const files: MediaFile[] = [];
  let known = new KnownFiles();
  for (const node of blocksOf(record)) {
    if (MESSAGE_TYPES.has(entityOf(node).type)) {
      files.push(...known.files);
      known = new KnownFiles();
    }
    collectFiles(node, known);
  }
  return [...files, ...known.files];
}

/** Importers name the same file in the text, beside it, and in lists for the window. */
function collectFiles(node: BlockTreeNode, known: KnownFiles): void {
  const { metadata, block } = node;
  const described = [entityOf(node), ...listIn(metadata, "component_entities")].map(flatten);
  // A text goes on naming a picture that was never stored.
  const isFile = ({ entity_type, type, url }: PlainRecord) =>
    ENTITY_KINDS.has(entity_type ?? type) && (url === undefined || isOnTheWeb(url));
  known.addAll(described.filter(isFile));
  const shown = node.annotationBlocks.filter(({ type }) => type === "media" || type === "image").map(flatten);
  known.addAll(shown.filter((facts) => namesOf(facts).length > 0));
  known.addAll(listIn(metadata, "resources").map(flatten));
  known.addAll(listIn(recordIn(metadata, "display_metadata"), "resourceRefs").map(flatten));
  known.addAll(listIn(metadata, "mediaHashes").map(flatten));
  if (!/<en-media|res:\/\/|!\[/.test(block.content)) return;
  for (const [uri] of block.content.matchAll(/res:\/\/[\da-f]+(?:\.\w+)?/gi)) known.addAll([{ uri }]);
  for (const [tag] of block.content.matchAll(/<en-media\b[^<>]*>/gi)) {
    known.addAll([
      { hash: /\bhash="([^"]+)"/i.exec(tag)?.[1], mime_type: /\btype="([^"]+)"/i.exec(tag)?.[1] },
    ]);
  }
  // It was never part of the source, which only shows it.
  for (const [, uri] of block.content.matchAll(/!\[[^[\]\n]*\]\((https?:\/\/[^()\s]+)/g)) {
    known.addAll([{ uri, type: "Image" }]);
  }
}

class KnownFiles {
  readonly #byName = new Map<string, MediaFile>();

  get files(): ReadonlySet<MediaFile> {
    return new Set(this.#byName.values());
  }

  /** Files that were not stored have no hash. They go by their place in the list. */
  addAll(described: readonly PlainRecord[]): void {
    let nameless = 0;
    for (const facts of described) {
      const names = namesOf(facts);
      if (names.length === 0) names.push(`nameless ${nameless++}`);
      const kind = kindOf(facts);
      const file = names.map((name) => this.#byName.get(name)).find((known) => known) ?? { kind };
      if (file.kind === "file") file.kind = kind;
      for (const name of names) this.#byName.set(name, file);
    }
  }
}

/** Evernote knows its files by another hash than the vault. */
function namesOf({ sha256, md5_hash, hash, resource_uri, uri, url }: PlainRecord): string[] {
  const address = firstText(resource_uri, uri, isOnTheWeb(url) && url);
  const stored = address && /^res:\/\/([\da-f]+)/i.exec(address)?.[1];
  const names = [sha256, md5_hash, hash, stored ?? address].filter((name) => typeof name === "string");
  return names.filter((name) => name !== "").map((name) => name.toLowerCase());
}

function kindOf(facts: PlainRecord): MediaKind {
  const { entity_type, type, mediaType, mime_type, mimeType, resource_uri, uri, filename } = facts;
  const family = firstText(mime_type, mimeType, mediaType)?.split("/")[0]?.toLowerCase();
  if (family === "image" || family === "audio" || family === "video") return family;
  const name = firstText(resource_uri, uri, filename) ?? "";
  const byName = KIND_BY_EXTENSION.find(([, extension]) => extension.test(name))?.[0];
  return byName ?? ENTITY_KINDS.get(entity_type ?? type) ?? "file";
}

const isOnTheWeb = (address: unknown): boolean => typeof address === "string" && /^https?:/i.test(address);

/** Brings what entities and annotations tell of a file to one level. A bare text is a hash. */
function flatten(described: unknown): PlainRecord {
  if (!isRecord(described)) return { sha256: described };
  const { entity_properties, properties, attributes, ...facts } = described;
  return Object.assign(facts, entity_properties, properties, attributes);
}
