import { getExtension } from "../../../../../../filesystem/paths/mime-types.ts";
import type { BlockMetadata } from "../../../../framework/block-metadata.ts";
import { resourceUriOf } from "../../../../packages/resource-file-name.ts";
import type { ComponentEntity } from "../../../../parsing/component-entity.ts";
import { EntityType } from "../../../../shared/vocabulary/entity-type.ts";
import { extractExtension } from "../../../../shared/vocabulary/extract-extension.ts";
import { generateComponentId } from "../../../../shared/vocabulary/generate-component-id.ts";
import { inferMediaType, type MediaEntityType } from "../../../../shared/vocabulary/infer-media-type.ts";
import { createResourceMediaLocation } from "../../../../shared/vocabulary/media-location.ts";
import { shapeOfAttachment } from "../../../../shared/vocabulary/shape-of-attachment.ts";
import type { PstAttachmentFile } from "../pst-records.ts";
import { flagsOfAttachment } from "./property-flags.ts";
import { PLATFORM } from "./pst-entities.ts";

/** The formats that are told, by the extensions that stand for them. */
const FORMATS: Partial<Record<MediaEntityType, Readonly<Record<string, string>>>> = {
  Image: { jpg: "jpeg", jpeg: "jpeg", png: "png", gif: "gif", webp: "webp", svg: "svg" },
  Video: { mp4: "mp4", webm: "webm", mov: "mov", avi: "avi" },
  Audio: { mp3: "mp3", ogg: "ogg", wav: "wav", m4a: "m4a" },
};

/** What a stored attachment is, and how the window finds it. */
export function extractAttachmentEntity(attachment: PstAttachmentFile) {
  const { originalName, sizeBytes: size_bytes, mimeType, sha256 } = attachment;
  const resource_uri = buildResourceUri(attachment);
  const mime_type = mimeType ?? null;
  return {
    entity: {
      type: EntityType.Attachment,
      subtype: "generic",
      properties: { filename: originalName, size_bytes, mime_type, platform: PLATFORM, resource_uri, sha256 },
    },
    shape: shapeOfAttachment(mimeType?.toLowerCase() ?? ""),
    propertyFlags: flagsOfAttachment(attachment),
    component_entities: [describeComponent(attachment, resource_uri)],
  } satisfies BlockMetadata;
}

/** The name that the file is stored under: the same bytes as "A.JPG" and "a.jpg" are one file. */
export function storedNameOf({ originalName }: PstAttachmentFile): string {
  const extension = getExtension(originalName);
  return originalName.slice(0, originalName.length - extension.length) + extension.toLowerCase();
}

function buildResourceUri(attachment: PstAttachmentFile): string {
  return resourceUriOf(attachment.sha256, storedNameOf(attachment));
}

function describeComponent(attachment: PstAttachmentFile, resource_uri: string): ComponentEntity {
  const { originalName, sizeBytes, mimeType, sha256 } = attachment;
  const entityType = mimeType ? inferMediaType(mimeType) : EntityType.File;
  const entity_properties = {
    location: createResourceMediaLocation(resource_uri),
    filename: originalName,
    size_bytes: sizeBytes,
    mime_type: mimeType ?? null,
    hash: sha256,
    ...propertiesOfKind(entityType, extractExtension(originalName)),
    resource_uri,
    sha256,
  };
  return {
    component_id: generateComponentId(0, entityType),
    entity_type: entityType,
    entity_subtype: "email-attachment",
    entity_properties: entity_properties as ComponentEntity["entity_properties"],
    relationship: "attachment",
    source: "metadata",
    placement: "appended",
    role: "attachment",
  };
}

function propertiesOfKind(entityType: MediaEntityType, extension: string | undefined) {
  const format = FORMATS[entityType]?.[extension ?? ""];
  if (entityType === EntityType.Image) return { dimensions: null, format };
  if (entityType === EntityType.Video) {
    return { duration_seconds: null, dimensions: null, format, has_audio: true };
  }
  if (entityType === EntityType.Audio) return { duration_seconds: null, format };
  return { extension: extension ?? (entityType === EntityType.Pdf ? "pdf" : undefined) };
}
