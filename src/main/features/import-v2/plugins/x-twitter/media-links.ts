import type { ResourceReference } from "../../framework/resource-reference.ts";
import { resourceUriOf } from "../../packages/resource-file-name.ts";
import type { EmbeddedEntity } from "../ai-conversations/embedded-entity.ts";
import type { ArchiveMedia, MediaSource, XArchiveMediaFile } from "./archive-media.ts";

/** Knows which media belong to which post or message. */
export class MediaLinks {
  readonly #media: ArchiveMedia;
  readonly #filesByItem: ReadonlyMap<string, readonly XArchiveMediaFile[]>;
  /** The last block that shows a content, by its SHA-256. */
  readonly #resourceToBlockMap = new Map<string, string>();

  constructor(media: ArchiveMedia) {
    this.#media = media;
    this.#filesByItem = Map.groupBy(media.files, ({ source, tweetId }) => `${source}/${tweetId}`);
  }

  get linkedCount(): number {
    return this.#resourceToBlockMap.size;
  }

  filesOf(source: MediaSource, itemId: string): readonly XArchiveMediaFile[] {
    return this.#filesByItem.get(`${source}/${itemId}`) ?? [];
  }

  /** Tells the things in a block, one for each of the files, where these are stored. */
  enrichComponentEntitiesWithResourceUris(
    entities: readonly EmbeddedEntity[],
    files: readonly XArchiveMediaFile[],
    blockUid: string,
  ): readonly EmbeddedEntity[] {
    return entities.map((entity, index) => {
      const { tweetId, originalPath } = files[index]!;
      const resources = this.#media.resourceRegistry.get(tweetId) ?? [];
      const resource = resources.find(({ sourcePath }) => sourcePath === originalPath);
      if (!resource) return entity;
      const { sha256, originalName, mimeType, sizeBytes } = resource;
      this.#resourceToBlockMap.set(sha256, blockUid);
      const entity_properties = {
        ...entity.entity_properties,
        resource_uri: resourceUriOf(sha256, originalName),
        sha256,
        mime_type: mimeType,
        size_bytes: sizeBytes,
      };
      return { ...entity, entity_properties };
    });
  }

  /** With the block that shows the file, where there is one. */
  linkToBlock(reference: ResourceReference): ResourceReference {
    const blockUid = reference.sha256 && this.#resourceToBlockMap.get(reference.sha256);
    return blockUid ? { ...reference, referencedBy: blockUid } : reference;
  }
}
