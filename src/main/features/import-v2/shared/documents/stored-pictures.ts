import { messageOf } from "../../../../libs/message-of.ts";
import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import type { ResourceReference } from "../../framework/resource-reference.ts";
import { resourceUriOf } from "../../packages/resource-file-name.ts";
import type { ComponentEntity } from "../../parsing/component-entity.ts";
import { withDefinitions } from "../markdown/used-definitions.ts";
import { writtenTextOf } from "../markdown/written-text-of.ts";
import { resolveResourceIdentity } from "../resource-identity.ts";
import { streamingFileHash } from "../streaming-file-hash.ts";
import { createResourceReference } from "../vocabulary/create-resource-reference.ts";
import { inferMediaType } from "../vocabulary/infer-media-type.ts";
import { findLinkedFile, isLinkToFile } from "./find-linked-file.ts";
import { pictureLinksIn } from "./picture-links-in.ts";

export type PictureContext = Pick<PluginContext, "fsApi" | "cancellationToken" | "logger" | "pushWarning">;

export interface DocumentPlace {
  readonly title: string;
  /** Where the links of the document begin. */
  readonly folder: string;
  /** What the user has chosen, or its folder. No link may lead out of it. */
  readonly sourceFolder: string;
}

interface StoredPicture {
  readonly reference: ResourceReference;
  readonly properties: NonNullable<ComponentEntity["entity_properties"]>;
}

const MOST_NAMED = 5;

/** The pictures that the documents of one import show. Each is read and stored once, however often it is shown. */
export class StoredPictures {
  readonly #byPath = new Map<string, StoredPicture>();
  readonly #references = new Map<string, ResourceReference>();

  /** For `getResources`. */
  get files(): ResourceReference[] {
    return [...this.#references.values()];
  }

  /** Where they lie. Of several with the same content, only one is among the `files`. */
  get paths(): readonly string[] {
    return [...this.#byPath.keys()];
  }

  /**
   * Takes in the pictures in the markdown of some blocks, such as `![](photos/x.png)`. The texts stay as they are: the
   * blocks tell beside them which stored files they mean. What can't be found is warned of.
   */
  async takeFrom(
    blocks: readonly PluginBlockOutput[],
    place: DocumentPlace,
    context: PictureContext,
  ): Promise<PluginBlockOutput[]> {
    const missing = new Set<string>();
    const shown: PluginBlockOutput[] = [];
    for (const block of blocks) {
      const entities: ComponentEntity[] = [];
      const text = withDefinitions(writtenTextOf(block), block.metadata);
      for (const link of new Set(pictureLinksIn(text).filter(isLinkToFile))) {
        context.cancellationToken.throwIfCancelled();
        const picture = await this.#find(link, block.source_uid, place, context);
        if (picture) entities.push(toEntity(picture, link, entities.length));
        else missing.add(link);
      }
      shown.push(entities.length > 0 ? withEntities(block, entities) : block);
    }
    warnOfMissing([...missing], place, context);
    return shown;
  }

  async #find(
    link: string,
    blockUid: string,
    place: DocumentPlace,
    context: PictureContext,
  ): Promise<StoredPicture | undefined> {
    const path = await findLinkedFile(link, place, context.fsApi);
    try {
      return path === undefined ? undefined : await this.#take(path, blockUid, context);
    } catch (error) {
      context.logger.warn("A picture could not be read", { path, error: messageOf(error) });
      return undefined;
    }
  }

  async #take(path: string, blockUid: string, { fsApi }: PictureContext): Promise<StoredPicture> {
    const known = this.#byPath.get(path);
    if (known) return known;
    const { sha256, sizeBytes, headBuffer } = await streamingFileHash(path, fsApi);
    const identity = resolveResourceIdentity({ originalName: fsApi.basename(path), headBuffer });
    const { canonicalName: originalName, mimeType, extension } = identity;
    const uri = resourceUriOf(sha256, originalName);
    const picture = {
      reference: createResourceReference(path, blockUid, { originalName, mimeType, sizeBytes, sha256 }),
      properties: {
        resource_uri: uri,
        sha256,
        filename: originalName,
        size_bytes: sizeBytes,
        mime_type: mimeType,
        extension,
      },
    };
    this.#byPath.set(path, picture);
    if (!this.#references.has(uri)) this.#references.set(uri, picture.reference);
    return picture;
  }
}

function toEntity({ properties }: StoredPicture, link: string, index: number): ComponentEntity {
  return {
    component_id: `picture-${index}`,
    entity_type: inferMediaType(properties.mime_type ?? ""),
    entity_subtype: "generic",
    entity_properties: { asset_uri: link, ...properties },
    relationship: "embedded",
    source: "content",
    placement: "inline",
    role: "media",
  };
}

function withEntities(block: PluginBlockOutput, entities: readonly ComponentEntity[]): PluginBlockOutput {
  const { component_entities = [] } = block.metadata ?? {};
  return {
    ...block,
    metadata: { ...block.metadata, component_entities: [...component_entities, ...entities] },
  };
}

function warnOfMissing(links: readonly string[], { title }: DocumentPlace, context: PictureContext): void {
  if (links.length === 0) return;
  const named = links.slice(0, MOST_NAMED).join(", ") + (links.length > MOST_NAMED ? " and others" : "");
  const pictures = links.length === 1 ? "picture" : "pictures";
  context.pushWarning({
    code: "PICTURES_MISSING",
    message: `${links.length} ${pictures} of “${title}” could not be read from what you chose: ${named}`,
    details: { links },
  });
}
