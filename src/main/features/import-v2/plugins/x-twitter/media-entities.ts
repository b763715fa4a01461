import { DatasourceSubtypes } from "../../shared/vocabulary/datasource-subtypes.ts";
import { EntityType } from "../../shared/vocabulary/entity-type.ts";
import { extractExtension } from "../../shared/vocabulary/extract-extension.ts";
import { generateComponentId } from "../../shared/vocabulary/generate-component-id.ts";
import { createMediaLocation } from "../../shared/vocabulary/media-location.ts";
import type { PropertyFlags } from "../../shared/vocabulary/property-flags.ts";
import type { EmbeddedEntity } from "../ai-conversations/embedded-entity.ts";
import type { XArchiveMediaFile } from "./archive-media.ts";
import type { XMediaType } from "./media-types.ts";

/** A picture or video of a post or message. */
export interface MediaAttachment {
  readonly id: string;
  readonly type: XMediaType;
  readonly localPath: string;
  readonly mimeType: string;
  readonly size: number;
}

type MediaEntityType = "Image" | "Video" | "Audio" | "File";

export const toAttachment = (file: XArchiveMediaFile): MediaAttachment => ({
  id: file.id,
  type: file.type,
  localPath: file.extractedPath,
  mimeType: file.mimeType,
  size: file.size,
});

export function extractMediaEntities(
  attachments: readonly MediaAttachment[],
  relationship: "inline_media" | "media_attachment",
): EmbeddedEntity[] {
  return attachments.map((attachment, index) => {
    const entityType = inferEntityTypeFromMediaType(attachment);
    return {
      component_id: generateComponentId(index, entityType),
      entity_type: entityType,
      entity_subtype: subtypeOf(entityType),
      entity_properties: describeFile(attachment, entityType),
      relationship,
      placement: "appended",
      role: "media",
      source: "metadata",
    };
  });
}

function inferEntityTypeFromMediaType({ type, mimeType }: MediaAttachment): MediaEntityType {
  if (type === "photo" || type === "animated_gif") return EntityType.Image;
  if (type === "video") return EntityType.Video;
  // Messages that were spoken.
  return mimeType.startsWith("audio/") ? EntityType.Audio : EntityType.File;
}

function subtypeOf(type: MediaEntityType): string {
  if (type === EntityType.Image) return DatasourceSubtypes.Twitter.photo;
  return type === EntityType.Video ? DatasourceSubtypes.Twitter.video : "generic";
}

function describeFile({ localPath, size, mimeType }: MediaAttachment, type: MediaEntityType) {
  const extension = extractExtension(localPath);
  const common = {
    location: createMediaLocation(localPath, "local", "file", "datastore-relative"),
    filename: localPath.slice(localPath.lastIndexOf("/") + 1),
    size_bytes: size,
    mime_type: mimeType,
    hash: null,
  };
  const format = extension === "jpg" ? "jpeg" : extension;
  switch (type) {
    case EntityType.Image:
      return { ...common, dimensions: null, format };
    case EntityType.Video:
      return { ...common, duration_seconds: null, dimensions: null, format, has_audio: true };
    case EntityType.Audio:
      return { ...common, duration_seconds: null, format };
    case EntityType.File:
      return { ...common, extension };
  }
}

export function flagsOf(entities: readonly EmbeddedEntity[], hasLink: boolean): PropertyFlags {
  const has = (type: MediaEntityType) => entities.some(({ entity_type }) => entity_type === type);
  return {
    hasImage: has(EntityType.Image),
    hasVideo: has(EntityType.Video),
    hasAudio: has(EntityType.Audio),
    hasDocument: has(EntityType.File),
    hasAttachments: entities.length > 0,
    hasCodeBlock: false,
    hasLink,
  };
}
