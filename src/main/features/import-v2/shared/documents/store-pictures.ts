import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import type { ResourceReference } from "../../framework/resource-reference.ts";
import { resourceUriOf } from "../../packages/resource-file-name.ts";
import type { ComponentEntity } from "../../parsing/component-entity.ts";
import { resolveResourceIdentity } from "../resource-identity.ts";
import { streamingFileHash } from "../streaming-file-hash.ts";
import { createResourceReference } from "../vocabulary/create-resource-reference.ts";
import { inferMediaType } from "../vocabulary/infer-media-type.ts";
import { findLinkedFile, isLinkToFile } from "./find-linked-file.ts";
import { pictureLinksIn } from "./picture-links-in.ts";

export type PictureContext = Pick<PluginContext, "fsApi" | "cancellationToken" | "pushWarning">;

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

/**
 * Has the pictures stored that the markdown in some blocks shows, such as `![](photos/x.png)`. The texts stay as they
 * are: the blocks tell beside them which stored files they mean. What can't be found is warned of.
 */
export async function storePictures(
  blocks: readonly PluginBlockOutput[],
  place: DocumentPlace,
  context: PictureContext,
): Promise<{ readonly blocks: readonly PluginBlockOutput[]; readonly files: readonly ResourceReference[] }> {
  const pictures = new Map<string, StoredPicture | undefined>();
  const shown: PluginBlockOutput[] = [];
  for (const block of blocks) {
    const entities: ComponentEntity[] = [];
    for (const link of new Set(pictureLinksIn(block.content).filter(isLinkToFile))) {
      context.cancellationToken.throwIfCancelled();
      if (!pictures.has(link)) pictures.set(link, await storePicture(link, block.source_uid, place, context));
      const picture = pictures.get(link);
      if (picture) entities.push(toEntity(picture, link, entities.length));
    }
    shown.push(entities.length > 0 ? withEntities(block, entities) : block);
  }
  warnOfMissing(
    [...pictures.keys()].filter((link) => !pictures.get(link)),
    place,
    context,
  );
  return { blocks: shown, files: [...pictures.values()].flatMap((picture) => picture?.reference ?? []) };
}

async function storePicture(
  link: string,
  blockUid: string,
  place: DocumentPlace,
  { fsApi }: PictureContext,
): Promise<StoredPicture | undefined> {
  const path = await findLinkedFile(link, place, fsApi);
  if (path === undefined) return undefined;
  const { sha256, sizeBytes, headBuffer } = await streamingFileHash(path, fsApi);
  const identity = resolveResourceIdentity({ originalName: fsApi.basename(path), headBuffer });
  const { canonicalName: originalName, mimeType, extension } = identity;
  return {
    reference: createResourceReference(path, blockUid, { originalName, mimeType, sizeBytes, sha256 }),
    properties: {
      resource_uri: resourceUriOf(sha256, originalName),
      sha256,
      filename: originalName,
      size_bytes: sizeBytes,
      mime_type: mimeType,
      extension,
    },
  };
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
  const [pictures, were] = links.length === 1 ? ["picture", "was"] : ["pictures", "were"];
  context.pushWarning({
    code: "PICTURES_MISSING",
    message: `${links.length} ${pictures} of “${title}” ${were} not in what you chose: ${named}`,
    details: { links },
  });
}
