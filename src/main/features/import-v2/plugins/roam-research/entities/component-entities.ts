/*
 * Makes embedded entities of the pictures and embeds that were found in a text.
 * collectRoamComponentEntities lists pictures first and embeds after them, numbered in one run,
 * and both builders add the same placement and a record of the markup. attachRoamImageResourceUris
 * is a later step: it needs the finished components and the stored assets by their uri, and adds
 * to each picture found there its resource and hash.
 */
import { resourceUriOf } from "../../../packages/resource-file-name.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { extractExtension } from "../../../shared/vocabulary/extract-extension.ts";
import { generateComponentId } from "../../../shared/vocabulary/generate-component-id.ts";
import type { EmbeddedEntity } from "../../ai-conversations/embedded-entity.ts";
import type { RoamText } from "./roam-text.ts";

/** A picture that Roam keeps beside the graph, as the import stores it. */
export interface StoredAsset {
  readonly sha256: string;
  readonly originalName: string;
}

/** In the order in which they are listed. */
const EMBED_KINDS = ["youtube", "pdf", "video"] as const;
/**
 * Follows from the list above, so a kind added there is collected and allowed here together.
 */
export type RoamEmbedKind = (typeof EMBED_KINDS)[number];

const IMAGE_MIME_TYPES: ReadonlyMap<string, string> = new Map([
  ["png", "image/png"],
  ["jpg", "image/jpeg"],
  ["jpeg", "image/jpeg"],
  ["gif", "image/gif"],
  ["webp", "image/webp"],
  ["svg", "image/svg+xml"],
]);

const INLINE_MEDIA = {
  relationship: "inline_media",
  source: "content",
  placement: "inline",
  role: "media",
} as const;

/** The pictures and embedded media of a block. */
export function collectRoamComponentEntities({ images, components }: RoamText): EmbeddedEntity[] {
  const embeds = EMBED_KINDS.flatMap((kind) =>
    components.flatMap((each) => (each.kind === kind && each.value ? { kind, url: each.value } : [])),
  );
  // The index goes into the component's id, so embeds count on from the pictures: after two
  // pictures, the first embed has index 2.
  return [
    ...images.map(({ uri, alt }, index) => buildRoamImageComponent(uri, alt, index)),
    ...embeds.map(({ kind, url }, index) => buildRoamEmbedComponent(kind, url, images.length + index)),
  ];
}

export function buildRoamEmbedComponent(kind: RoamEmbedKind, url: string, index: number): EmbeddedEntity {
  const isDocument = kind === "pdf";
  const entityType = isDocument ? EntityType.Document : EntityType.Video;
  return {
    component_id: generateComponentId(index, entityType),
    entity_type: entityType,
    entity_subtype: `${kind}-embed`,
    entity_properties: {
      url,
      embed_type: kind,
      source: "roam-embed",
      ...(isDocument ? { file_type: "pdf" } : { platform: kind === "youtube" ? "youtube" : "unknown" }),
    },
    ...INLINE_MEDIA,
    ...describeExtraction(`{{${kind}: ${url}}}`),
  };
}

export function buildRoamImageComponent(uri: string, alt: string, index: number): EmbeddedEntity {
  // Without a slash, lastIndexOf gives -1 and the slice starts at 0, so "y.png" stays whole.
  const filename = uri.slice(uri.lastIndexOf("/") + 1);
  const extension = extractExtension(filename) ?? "";
  return {
    component_id: generateComponentId(index, EntityType.Image),
    entity_type: EntityType.Image,
    entity_subtype: "markdown-image",
    entity_properties: {
      asset_uri: uri,
      filename,
      mime_type: IMAGE_MIME_TYPES.get(extension) ?? "image/unknown",
      alt: alt || null,
    },
    ...INLINE_MEDIA,
    ...describeExtraction(`![${alt}](${uri})`),
  };
}

/**
 * The markup is put together from the parsed parts, not cut from the text: "{{[[video]]: x}}" is
 * recorded as "{{video: x}}".
 */
const describeExtraction = (markup: string) => ({
  metadata: { extraction_method: "regex", original_syntax: markup },
});

/** Tells the pictures that the import stores where they will lie. */
export function attachRoamImageResourceUris(
  components: readonly EmbeddedEntity[],
  assets: ReadonlyMap<string, StoredAsset>,
): readonly EmbeddedEntity[] {
  // Keeps number and order of the components. Those without a stored asset are passed on as they
  // are; the others are copied, so the given ones don't change.
  return components.map((component) => {
    const { asset_uri: uri } = component.entity_properties;
    const asset = component.entity_type === EntityType.Image ? assets.get(String(uri)) : undefined;
    if (!asset) return component;
    const { sha256, originalName } = asset;
    const stored = { resource_uri: resourceUriOf(sha256, originalName), sha256 };
    return { ...component, entity_properties: { ...component.entity_properties, ...stored } };
  });
}
