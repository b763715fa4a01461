import type { ResourceReference } from "../../framework/resource-reference.ts";
import { resourceUriOf } from "../../packages/resource-file-name.ts";
import type { KnownBlocks } from "../../pipeline/known-blocks.ts";
import type { EmbeddedEntity } from "../ai-conversations/embedded-entity.ts";
import type { ArchiveMedia, MediaSource, XArchiveMediaFile } from "./archive-media.ts";
import { type MediaAttachment, toAttachment } from "./media-entities.ts";

/** A picture or video as a block shows it. */
export interface ShownFile {
  readonly attachment: MediaAttachment;
  /** Where it is stored, and what its content says about it. */
  readonly stored?: EmbeddedEntity["entity_properties"];
}

/** Knows which media belong to which post or message. */
export class MediaLinks {
  readonly #media: ArchiveMedia;
  readonly #knownBlocks: KnownBlocks | undefined;
  readonly #filesByItem: ReadonlyMap<string, readonly XArchiveMediaFile[]>;
  /** The last block that shows a content, by its SHA-256. */
  readonly #resourceToBlockMap = new Map<string, string>();

  constructor(media: ArchiveMedia, knownBlocks?: KnownBlocks) {
    this.#media = media;
    this.#knownBlocks = knownBlocks;
    this.#filesByItem = Map.groupBy(media.files, ({ source, tweetId }) => `${source}/${tweetId}`);
  }

  get linkedCount(): number {
    return this.#resourceToBlockMap.size;
  }

  /** In the order of `mediaIds`, then of their names. */
  filesOf(
    source: MediaSource,
    itemId: string,
    blockUid: string,
    mediaIds: readonly string[] = [],
  ): readonly ShownFile[] {
    const shown = new Map(this.#recall(blockUid).map((file) => [file.attachment.localPath, file]));
    for (const file of this.#filesByItem.get(`${source}/${itemId}`) ?? []) {
      const attachment = toAttachment(file);
      const stored = this.#store(file, blockUid);
      if (stored || !shown.has(attachment.localPath))
        shown.set(attachment.localPath, { attachment, ...stored });
    }
    const byName = [...shown].sort(([one], [other]) => (one < other ? -1 : 1)).map(([, file]) => file);
    const placeOf = ({ attachment: { id } }: ShownFile) =>
      mediaIds.includes(id) ? mediaIds.indexOf(id) : mediaIds.length;
    return byName.sort((one, other) => placeOf(one) - placeOf(other));
  }

  #store(
    { tweetId, originalPath }: XArchiveMediaFile,
    blockUid: string,
  ): Pick<ShownFile, "stored"> | undefined {
    const resources = this.#media.resourceRegistry.get(tweetId) ?? [];
    const resource = resources.find(({ sourcePath }) => sourcePath === originalPath);
    if (!resource) return undefined;
    const { sha256, originalName, mimeType: mime_type, sizeBytes: size_bytes } = resource;
    this.#resourceToBlockMap.set(sha256, blockUid);
    return { stored: { resource_uri: resourceUriOf(sha256, originalName), sha256, mime_type, size_bytes } };
  }

  /** A file that this archive lacks may have come with an earlier one. */
  #recall(blockUid: string): ShownFile[] {
    const { component_entities = [], processed_data } = this.#knownBlocks?.metadataOf(blockUid) ?? {};
    const attachments = (processed_data?.attachments ?? []) as readonly MediaAttachment[];
    return attachments.flatMap((attachment, index) => {
      const { resource_uri, sha256, mime_type, size_bytes } =
        component_entities[index]?.entity_properties ?? {};
      return resource_uri ? { attachment, stored: { resource_uri, sha256, mime_type, size_bytes } } : [];
    });
  }

  /** With the block that shows the file, where there is one. */
  linkToBlock(reference: ResourceReference): ResourceReference {
    const blockUid = reference.sha256 && this.#resourceToBlockMap.get(reference.sha256);
    return blockUid ? { ...reference, referencedBy: blockUid } : reference;
  }
}

/** Tells the things in a block, one for each of the files, where these are stored. */
export const enrichComponentEntitiesWithResourceUris = (
  entities: readonly EmbeddedEntity[],
  files: readonly ShownFile[],
): readonly EmbeddedEntity[] =>
  entities.map((entity, index) => ({
    ...entity,
    entity_properties: { ...entity.entity_properties, ...files[index]?.stored },
  }));
