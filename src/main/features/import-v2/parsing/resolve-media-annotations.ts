/*
 * Links media annotations to stored resources by way of the component entities in the metadata. A
 * first pass indexes the entities by local asset, link, attachment and hash; a second looks up
 * each media annotation in these maps and copies in what the entity knows. Annotations of other
 * types, and those without a match, come back as the same objects.
 */
import type { PlainRecord } from "../../../../../shared/values.ts";
import type { AnnotationRecord } from "./annotation-record.ts";
import { ANNOTATION_TYPES, vendorAnnotationType } from "./annotation-types.ts";
import {
  type ComponentEntity,
  type ComponentEntityProperties,
  componentEntitiesOf,
  dimensionsOf,
} from "./component-entity.ts";

/** What an entity tells of its stored resource. */
export type ResourceInfo = Pick<
  ComponentEntityProperties,
  "sha256" | "filename" | "size_bytes" | "mime_type" | "extension" | "dimensions" | "width" | "height"
> & { readonly resource_uri: string };

type Attributes = AnnotationRecord["attributes"];

const MEDIA_TYPE = vendorAnnotationType(ANNOTATION_TYPES.MEDIA);
const LOCAL_ASSET_SCHEME = "local-asset://";
const FILE_ATTRIBUTES = ["sha256", "filename", "mime_type", "extension"] as const;

/** Tells media annotations which stored resources they stand for. */
export function resolveMediaAnnotations(
  annotations: readonly AnnotationRecord[],
  metadata: PlainRecord | undefined,
): readonly AnnotationRecord[] {
  // Only truthy keys are stored in these maps, so an annotation that lacks an attribute looks up
  // undefined and finds nothing. Where two entities share a key, the later one wins.
  const uriByAsset = new Map<unknown, string>();
  const infoByLink = new Map<unknown, ResourceInfo>();
  const infoByAttachment = new Map<unknown, ResourceInfo>();
  const infoBySha256 = new Map<unknown, ResourceInfo>();
  for (const entity of componentEntitiesOf(metadata)) {
    const info = resourceInfoFromEntity(entity);
    if (!info) continue;
    // The assertion holds because resourceInfoFromEntity gives nothing for an entity without
    // properties, and such entities were skipped above.
    const { asset_uri, attachment_identifier, sha256 } = entity.entity_properties!;
    if (isLocalAsset(asset_uri)) uriByAsset.set(asset_uri, info.resource_uri);
    else if (asset_uri) infoByLink.set(asset_uri, info);
    if (attachment_identifier) infoByAttachment.set(attachment_identifier, info);
    if (sha256) infoBySha256.set(sha256, info);
  }
  if (uriByAsset.size + infoByLink.size + infoByAttachment.size + infoBySha256.size === 0) return annotations;

  // A local asset without a known hash gets the resource's address and nothing more. With a known
  // hash, the entity of that hash supplies everything, even the address. Otherwise the attachment
  // goes before the hash, and the hash before the link.
  const resolve = (attributes: Attributes): Attributes => {
    const infoOfFile = infoBySha256.get(attributes.sha256);
    const assetUri = uriByAsset.get(attributes.src);
    if (assetUri && !infoOfFile) return { ...attributes, resource_uri: assetUri };
    const infoOfAttachment = assetUri ? undefined : infoByAttachment.get(attributes.attachmentIdentifier);
    const info = infoOfAttachment ?? infoOfFile ?? infoByLink.get(attributes.src);
    return info ? mergeResourceInfo(attributes, info) : attributes;
  };
  return annotations.map((annotation) => {
    if (annotation.type !== MEDIA_TYPE) return annotation;
    const attributes = resolve(annotation.attributes);
    // Unchanged attributes are the very same object, so comparing identities is enough to spare a
    // copy.
    return attributes === annotation.attributes ? annotation : { ...annotation, attributes };
  });
}

export function resourceInfoFromEntity({ entity_properties }: ComponentEntity): ResourceInfo | undefined {
  if (!entity_properties?.resource_uri) return undefined;
  const { resource_uri, sha256, filename, size_bytes, mime_type, extension, dimensions, width, height } =
    entity_properties;
  return {
    resource_uri,
    sha256,
    filename,
    size_bytes,
    mime_type,
    extension,
    dimensions,
    width,
    height,
  } as ResourceInfo;
}

/** What the annotation knows already stays, but for the address. */
export function mergeResourceInfo(attributes: Attributes, info: ResourceInfo): Attributes {
  // The address is set first and replaces one already there. The loops below only fill gaps.
  const merged: Record<string, unknown> = { ...attributes, resource_uri: info.resource_uri };
  for (const name of FILE_ATTRIBUTES) {
    if (!merged[name] && info[name]) merged[name] = info[name];
  }
  const sizes = { size_bytes: info.size_bytes, ...dimensionsOf(info) };
  for (const [name, size] of Object.entries(sizes)) {
    // A size of 0 in the annotation counts as a gap, while a 0 from the entity is a value:
    // size_bytes 0 with 2048 in the entity becomes 2048, and a missing one with 0 in the entity
    // becomes 0.
    if (!merged[name] && size != null) merged[name] = size;
  }
  return merged;
}

function isLocalAsset(address: unknown): boolean {
  return typeof address === "string" && address.startsWith(LOCAL_ASSET_SCHEME);
}
