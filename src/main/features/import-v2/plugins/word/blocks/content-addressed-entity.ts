/*
 * Describes a stored file in the form that blocks use for their components. The component function
 * adds identity and placement to the properties of the file, which can also be made alone. Missing
 * values get defaults or null on the way, and the kind of the entity decides which further
 * properties follow.
 */
import { getExtension } from "../../../../../filesystem/paths/mime-types.ts";
import type { ComponentEntity } from "../../../parsing/component-entity.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { createResourceMediaLocation } from "../../../shared/vocabulary/media-location.ts";
import type { ImageDimensions } from "../package/image-dimensions.ts";

/** A stored file as the block that shows it describes it. */
export interface ContentAddressedMedia {
  readonly entityType: EntityType;
  readonly filename: string;
  readonly title?: string;
  /**
   * May be given with or without the dot; if missing or empty, it is taken from the file name.
   */
  readonly extension?: string;
  readonly mimeType?: string | null;
  readonly sizeBytes?: number | null;
  readonly resourceUri: string;
  readonly sha256: string;
  readonly dimensions?: ImageDimensions | null;
  readonly durationSeconds?: number | null;
  /**
   * Used for videos alone, and taken as true when not given.
   */
  readonly hasAudio?: boolean;
  /**
   * Spread before the fixed properties, so it can add names but not replace those that are set
   * here.
   */
  readonly extraProperties?: Readonly<Record<string, unknown>>;
}

export interface ContentAddressedComponent extends ContentAddressedMedia {
  readonly componentId: string;
  readonly entitySubtype: string;
  readonly entityVariant?: string;
  /**
   * Zero is a valid position and is kept; only undefined leaves the key out.
   */
  readonly positionInContent?: number;
  readonly relationship: string;
  /**
   * Without these three the component counts as coming from the metadata, appended to the content,
   * in the role of media.
   */
  readonly source?: string;
  readonly placement?: string;
  readonly role?: string;
}

/**
 * Holds the extensions whose upper-case form is not the format name; png needs no entry, as it
 * becomes PNG.
 */
const FORMAT_NAMES: Readonly<Record<string, string>> = { jpg: "JPEG", jpe: "JPEG", tif: "TIFF", m4v: "MP4" };

export function createContentAddressedComponentEntity(input: ContentAddressedComponent): ComponentEntity {
  const { entityVariant, positionInContent } = input;
  return {
    component_id: input.componentId,
    entity_type: input.entityType,
    entity_subtype: input.entitySubtype,
    ...(entityVariant && { entity_variant: entityVariant }),
    entity_properties: createContentAddressedMediaProperties(input),
    ...(positionInContent !== undefined && { position_in_content: positionInContent }),
    relationship: input.relationship,
    source: input.source ?? "metadata",
    placement: input.placement ?? "appended",
    role: input.role ?? "media",
  };
}

export function createContentAddressedMediaProperties(input: ContentAddressedMedia) {
  const { filename, resourceUri, sha256 } = input;
  // ".JPG" becomes "jpg", the form in which FORMAT_NAMES is keyed. Without the lower case the
  // lookup would miss and the format would read JPG.
  const extension = (input.extension || getExtension(filename)).replace(/^\./, "").toLowerCase();
  // A size of 0 stays 0, since only null and undefined turn into null. The hash appears under two
  // names with the same value, as does the file name.
  return {
    ...input.extraProperties,
    title: input.title || filename,
    filename,
    file_name: filename,
    mime_type: input.mimeType ?? null,
    size_bytes: input.sizeBytes ?? null,
    resource_uri: resourceUri,
    sha256,
    hash: sha256,
    location: createResourceMediaLocation(resourceUri),
    ...(extension && { extension }),
    ...propertiesOfKind(input, extension),
  } as NonNullable<ComponentEntity["entity_properties"]> & Record<string, unknown>;
}

function propertiesOfKind(
  input: ContentAddressedMedia,
  extension: string,
): Readonly<Record<string, unknown>> {
  // The defaults replace undefined but not null, so an unknown size or duration ends up as null in
  // either case.
  const { entityType, dimensions = null, durationSeconds: duration_seconds = null, hasAudio = true } = input;
  // An empty extension makes this an empty text, which spreads to nothing, so no format is
  // claimed.
  const format = extension && { format: FORMAT_NAMES[extension] ?? extension.toUpperCase() };
  // The dimensions are given both as one value and spread into single properties; null spreads to
  // nothing.
  if (entityType === EntityType.Image) return { dimensions, ...dimensions, ...format };
  if (entityType === EntityType.Video) {
    return { duration_seconds, dimensions, has_audio: hasAudio, ...dimensions, ...format };
  }
  // Other kinds of files get no further properties, not even a format.
  return entityType === EntityType.Audio ? { duration_seconds, ...format } : {};
}
