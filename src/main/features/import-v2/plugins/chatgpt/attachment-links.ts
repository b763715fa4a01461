/*
 * Matches the entities embedded in messages with the stored files of an export, and answers from
 * those matches how a file is shown and which message owns it. Entities go through
 * `enrichComponentEntitiesWithResourceUris` first, which looks them up in the registry, then in
 * the blocks already known, and notes each match by its hash. `displayReferenceOf`,
 * `linkToMessage` and the counts only read those notes, so before that pass they yield bare uris,
 * unchanged references and zeros.
 */
import type { ResourceReference } from "../../framework/resource-reference.ts";
import { resourceUriOf } from "../../packages/resource-file-name.ts";
import type { KnownBlocks } from "../../pipeline/known-blocks.ts";
import { EntityType } from "../../shared/vocabulary/entity-type.ts";
import type { EmbeddedEntity } from "../ai-conversations/embedded-entity.ts";
import { assetIdsOf, normalizeAssetPointer } from "./asset-pointer.ts";
import type { ChatGptResourceInfo } from "./attachment-scanner.ts";
import type { MissingFiles } from "./source-analysis.ts";

/** A stored file as a block shows it. */
export interface DisplayReference {
  readonly sha256: string;
  readonly uri: string;
  readonly originalName?: string;
}

/**
 * What is still known of a recalled file, for which the registry has no full info.
 */
type StoredFile = Pick<ChatGptResourceInfo, "sha256" | "originalName">;

/**
 * Entities of other types pass through unchanged and count neither as linked nor as missing.
 */
const LINKABLE_TYPES: ReadonlySet<EntityType> = new Set([
  EntityType.Image,
  EntityType.File,
  EntityType.Pdf,
  EntityType.Audio,
  EntityType.Video,
]);

/** Knows which file of an export belongs to which message. */
export class AttachmentLinks {
  readonly #registry: ReadonlyMap<string, ChatGptResourceInfo>;
  readonly #knownBlocks: KnownBlocks | undefined;
  readonly #byHash = new Map<string, StoredFile>();
  readonly #bySize: ReadonlyMap<number, ChatGptResourceInfo>;
  readonly #resourceToMessageMap = new Map<string, string>();
  readonly #missingImages = new Set<unknown>();
  readonly #missingFiles = new Set<unknown>();

  constructor(registry: ReadonlyMap<string, ChatGptResourceInfo>, knownBlocks?: KnownBlocks) {
    this.#registry = registry;
    this.#knownBlocks = knownBlocks;
    // Of files that are alike, the first one counts.
    const lastFirst = [...registry.values()].reverse();
    // A later pair replaces an earlier one in a `Map`, so the reversal lets the first file win: of
    // two files with 2 bytes each, the one registered first stays under the key 2.
    this.#bySize = new Map(lastFirst.map((info) => [info.sizeBytes, info]));
  }

  /**
   * Counts by content, so two files with the same bytes count once.
   */
  get linkedCount(): number {
    return this.#resourceToMessageMap.size;
  }

  /** How many images and other files messages refer to that the export doesn't hold. */
  get missing(): MissingFiles {
    return { imageCount: this.#missingImages.size, fileCount: this.#missingFiles.size };
  }

  /** Tells the images and files of a message where they are stored. */
  enrichComponentEntitiesWithResourceUris(
    entities: readonly EmbeddedEntity[] | undefined,
    messageUid: string,
  ): readonly EmbeddedEntity[] {
    return (entities ?? []).map((entity) => {
      const { entity_type } = entity;
      if (!LINKABLE_TYPES.has(entity_type)) return entity;
      const info = this.#find(entity) ?? this.#recall(entity, messageUid);
      if (!info) {
        const missing = entity_type === EntityType.Image ? this.#missingImages : this.#missingFiles;
        // Kept as a set of ids, so an image that five messages point to in vain counts once.
        missing.add(entity.entity_properties.asset_id);
        return entity;
      }
      const { sha256 } = info;
      // A later message with the same content takes over, so the last one that shows a file ends
      // up as its owner.
      this.#resourceToMessageMap.set(sha256, messageUid);
      // Each message calls the same file by its own name.
      this.#byHash.set(sha256, info);
      const entity_properties = {
        ...entity.entity_properties,
        resource_uri: resourceUriOf(sha256, info.originalName),
        sha256,
      };
      return { ...entity, entity_properties };
    });
  }

  /**
   * Uses the name from the message enriched last, so ask before another message with the same
   * content is enriched. A hash that was never noted gets a uri without an extension, and no name.
   */
  displayReferenceOf(sha256: string): DisplayReference {
    const info = this.#byHash.get(sha256);
    return info
      ? { sha256, uri: resourceUriOf(sha256, info.originalName), originalName: info.originalName }
      : { sha256, uri: `res://${sha256}` };
  }

  /** With the message that refers to the file, where there is one. */
  linkToMessage(reference: ResourceReference): ResourceReference {
    const messageUid = reference.sha256 && this.#resourceToMessageMap.get(reference.sha256);
    return messageUid ? { ...reference, referencedBy: messageUid } : reference;
  }

  #find({ entity_type, entity_properties }: EmbeddedEntity): ChatGptResourceInfo | undefined {
    const { asset_id, asset_pointer, size_bytes } = entity_properties;
    const byPointer =
      typeof asset_pointer === "string"
        ? (this.#named(asset_id) ?? this.#named(normalizeAssetPointer(asset_pointer)))
        : this.#listed(asset_id);
    // Only images with `dalle` data get past the next checks. Size comes last, since different
    // files can be equally long.
    if (byPointer || entity_type !== EntityType.Image) return byPointer;
    const dalle = entity_properties.dalle as { readonly gen_id?: unknown } | undefined;
    if (!dalle) return undefined;
    return (
      this.#named(dalle.gen_id) ?? (typeof size_bytes === "number" ? this.#bySize.get(size_bytes) : undefined)
    );
  }

  /** A file that this export lacks may have come with an earlier one. */
  #recall({ entity_properties }: EmbeddedEntity, messageUid: string): StoredFile | undefined {
    const { component_entities = [], display_metadata } = this.#knownBlocks?.metadataOf(messageUid) ?? {};
    const { asset_id } = entity_properties;
    const shown = (component_entities as readonly Partial<EmbeddedEntity>[]).find(
      (known) => asset_id && known.entity_properties?.asset_id === asset_id,
    );
    const references = (display_metadata?.resourceRefs ?? []) as readonly DisplayReference[];
    const reference = references.find(({ sha256 }) => sha256 === shown?.entity_properties?.sha256);
    // `displayReferenceOf` leaves the name out for a hash it doesn't know, and without a name the
    // file can't be recalled.
    if (!reference?.originalName) return undefined;
    return { sha256: reference.sha256, originalName: reference.originalName };
  }

  /** A file that its message lists without pointing to it. */
  #listed(attachmentId: unknown): ChatGptResourceInfo | undefined {
    if (typeof attachmentId !== "string") return undefined;
    // An id of `U2` is tried as `U2`, `file_U2` and `file-U2`, and the first that the registry
    // holds wins.
    const key = assetIdsOf(attachmentId).find((id) => this.#registry.has(id));
    return this.#named(key);
  }

  #named(key: unknown): ChatGptResourceInfo | undefined {
    return typeof key === "string" ? this.#registry.get(key) : undefined;
  }
}
