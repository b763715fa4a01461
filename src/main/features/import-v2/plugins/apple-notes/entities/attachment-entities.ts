import { resourceUriOf } from "../../../packages/resource-file-name.ts";
import type { ComponentEntity, ComponentEntityProperties } from "../../../parsing/component-entity.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { extractExtension } from "../../../shared/vocabulary/extract-extension.ts";
import { generateComponentId } from "../../../shared/vocabulary/generate-component-id.ts";
import type { MediaEntityType } from "../../../shared/vocabulary/infer-media-type.ts";
import {
  createMediaLocation,
  createResourceMediaLocation,
  type MediaLocation,
} from "../../../shared/vocabulary/media-location.ts";
import type { StoredAttachment } from "../attachments/attachment-files.ts";
import type { AttachmentRow, MediaRow } from "../source/notes-rows.ts";

export interface AttachmentProperties extends ComponentEntityProperties {
  readonly location: MediaLocation;
  readonly hash: string | null;
  /** By it, Notes tells the changes of a file apart. */
  readonly file_generation?: string;
}

export type AttachmentComponent = Omit<ComponentEntity, "entity_properties"> & {
  readonly entity_properties: AttachmentProperties;
};

const TYPES_BY_WORD: readonly (readonly [type: MediaEntityType, words: RegExp])[] = [
  [EntityType.Image, /image|jpeg|png/],
  [EntityType.Video, /video|movie/],
  [EntityType.Audio, /audio|mp3/],
  [EntityType.Pdf, /^com\.adobe\.pdf$|\.pdf$/],
];

export function inferMediaTypeFromUti(uti: string | null | undefined): MediaEntityType {
  const type = uti?.toLowerCase() ?? "";
  return TYPES_BY_WORD.find(([, words]) => words.test(type))?.[0] ?? EntityType.File;
}

/** An attachment as a part of its note. */
export function extractAttachmentComponentEntity(
  attachment: AttachmentRow,
  media: MediaRow | undefined,
  index: number,
): AttachmentComponent {
  const { ZUSERTITLE, ZFILENAME, ZIDENTIFIER, ZTYPEUTI } = attachment;
  const entityType = inferMediaTypeFromUti(ZTYPEUTI);
  const extension = extractExtension(ZFILENAME || media?.ZFILENAME || "");
  return {
    component_id: generateComponentId(index, entityType),
    entity_type: entityType,
    entity_subtype: "generic",
    entity_properties: {
      location: createMediaLocation("", "local", "file", "datastore-relative"),
      filename: ZUSERTITLE || ZFILENAME || media?.ZFILENAME || null,
      size_bytes: null,
      mime_type: null,
      hash: null,
      ...(ZIDENTIFIER && { attachment_identifier: ZIDENTIFIER }),
      ...propertiesOf(entityType, attachment, extension),
    },
    relationship: "attachment",
    source: "metadata",
    placement: "inline",
    role: "attachment",
  };
}

/** Adds where the file is stored. */
export function withStoredFile(component: AttachmentComponent, file: StoredAttachment): AttachmentComponent {
  const { sha256, originalName, mimeType, sizeBytes, generation } = file;
  const { entity_properties } = component;
  const resource_uri = resourceUriOf(sha256, originalName);
  return {
    ...component,
    entity_properties: {
      ...entity_properties,
      location: createResourceMediaLocation(resource_uri),
      resource_uri,
      sha256,
      hash: sha256,
      filename: entity_properties.filename ?? originalName,
      file_name: originalName,
      mime_type: mimeType,
      size_bytes: sizeBytes,
      ...(generation && { file_generation: generation }),
    },
  };
}

function propertiesOf(
  entityType: MediaEntityType,
  attachment: AttachmentRow,
  extension: string | undefined,
): Readonly<Record<string, unknown>> {
  const { ZTITLE, ZSUMMARY, ZSIZEWIDTH, ZSIZEHEIGHT, ZDURATION, ZADDITIONALINDEXABLETEXT: text } = attachment;
  const dimensions = ZSIZEWIDTH && ZSIZEWIDTH > 0 ? { width: ZSIZEWIDTH, height: ZSIZEHEIGHT ?? 0 } : null;
  const duration_seconds = ZDURATION && ZDURATION > 0 ? ZDURATION : null;
  const format = extension;
  switch (entityType) {
    case EntityType.Image:
      return {
        dimensions,
        format,
        ...(ZTITLE && { alt_text: ZTITLE }),
        ...(ZSUMMARY && { caption: ZSUMMARY }),
      };
    case EntityType.Video:
      return { duration_seconds, dimensions, format, has_audio: true };
    case EntityType.Audio:
      return { duration_seconds, format, ...(text && { has_transcription: true, transcription: text }) };
    case EntityType.Pdf:
      return { extension: extension ?? "pdf" };
    default:
      return extension ? { extension } : {};
  }
}
