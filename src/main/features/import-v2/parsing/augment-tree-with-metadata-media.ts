/*
 * Adds nodes for media that a block's metadata names but its tree doesn't show.
 * augmentTreeWithMetadataMedia filters the entities, puts those with an inline position among the
 * root's children and appends the rest at the end. entityToMediaNode makes each node, with its
 * kind chosen from the entity type or, for files, the MIME type. The given root is not changed:
 * the result is a copy, or the root itself if there is nothing to add.
 */
import type { PlainRecord } from "../../../../../shared/values.ts";
import {
  type ComponentEntity,
  componentEntitiesOf,
  dimensionsOf,
  isMediaEntity,
} from "./component-entity.ts";
import type { SyntaxNode } from "./syntax-node.ts";

export type MediaNodeKind = "image" | "video" | "audio" | "file";

export interface MediaNode extends SyntaxNode {
  readonly type: MediaNodeKind;
  readonly url: string;
  readonly alt: string;
  readonly title?: string | undefined;
  readonly width?: number;
  readonly height?: number;
}

const KIND_BY_ENTITY_TYPE: ReadonlyMap<string, MediaNodeKind> = new Map([
  ["Video", "video"],
  ["Audio", "audio"],
  ["Image", "image"],
  ["Pdf", "file"],
]);

/** Adds the media that belong to a block but don't stand in its text. */
export function augmentTreeWithMetadataMedia(
  root: SyntaxNode,
  metadata: PlainRecord | undefined,
): SyntaxNode {
  const entities = componentEntitiesOf(metadata).filter(
    (entity) => isMediaEntity(entity) && isOnlyInMetadata(entity) && !isShownBy(root, entity),
  );
  if (entities.length === 0) return root;

  const children = [...(root.children ?? [])];
  // The sort is stable, so entities with the same position keep their order after the reversal and
  // the insertions.
  const placed = entities
    .filter(hasPlace)
    .sort((one, other) => one.position_in_content - other.position_in_content);
  // From the last to the first, so that none moves the place of another.
  for (const entity of placed.reverse()) {
    // Positions refer to the children before any insertion. With children A and B and entities x
    // at 0 and y at 1, y goes in first, then x, giving x, A, y, B. A position past the end means
    // the end.
    children.splice(Math.min(entity.position_in_content, children.length), 0, entityToMediaNode(entity));
  }
  children.push(...entities.filter((entity) => !hasPlace(entity)).map(entityToMediaNode));
  return { ...root, children };
}

export function entityToMediaNode(entity: ComponentEntity): MediaNode {
  const { entity_type: type, placement, role } = entity;
  const properties = entity.entity_properties ?? {};
  // file_name must be read before it can serve as the default. The default applies to an undefined
  // filename but not to null, which ends up as no title.
  const { resource_uri, file_name, filename = file_name, ...file } = properties;
  const { mime_type, sha256, size_bytes, extension } = file;
  const dimensions = dimensionsOf(properties);
  return {
    type: mediaNodeKindForEntity(type, mime_type),
    url: resource_uri ?? "",
    alt: type === "Pdf" ? "PDF" : type,
    title: filename ?? undefined,
    ...dimensions,
    data: {
      source: "metadata",
      placement,
      role,
      resource_uri,
      filename,
      mime_type,
      sha256,
      size_bytes,
      extension,
      ...dimensions,
    },
  };
}

export function mediaNodeKindForEntity(entityType: string, mimeType?: string | null): MediaNodeKind {
  // Types without an entry count as images.
  if (entityType !== "File") return KIND_BY_ENTITY_TYPE.get(entityType) ?? "image";
  // "Image/PNG" gives "image"; "application/pdf" or no MIME type gives "file".
  const family = /^(image|video|audio)\//i.exec(mimeType ?? "")?.[1];
  return (family?.toLowerCase() as MediaNodeKind | undefined) ?? "file";
}

/** Messages show their attachments in their places, even one whose file is missing. */
function isShownBy({ children = [] }: SyntaxNode, { component_id }: ComponentEntity): boolean {
  // The test with "in" keeps a node without a component_id from matching an entity that has none
  // either.
  return children.some(({ data }) => data && "component_id" in data && data.component_id === component_id);
}

/**
 * The first field that is set decides: a source other than "metadata" rules the entity out,
 * whatever its placement says.
 */
function isOnlyInMetadata({ source, placement, relationship }: ComponentEntity): boolean {
  if (source) return source === "metadata";
  if (placement) return placement === "appended";
  return relationship === "media_attachment";
}

function hasPlace(entity: ComponentEntity): entity is ComponentEntity & { position_in_content: number } {
  return entity.placement === "inline" && typeof entity.position_in_content === "number";
}
