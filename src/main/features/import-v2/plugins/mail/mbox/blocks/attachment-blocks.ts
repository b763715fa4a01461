import type { PluginBlockOutput } from "../../../../framework/plugin-block-output.ts";
import { resourceUriOf } from "../../../../packages/resource-file-name.ts";
import { EntityType } from "../../../../shared/vocabulary/entity-type.ts";
import { generateComponentId } from "../../../../shared/vocabulary/generate-component-id.ts";
import type { MediaEntityType } from "../../../../shared/vocabulary/infer-media-type.ts";
import { createResourceMediaLocation } from "../../../../shared/vocabulary/media-location.ts";
import { DEFAULT_PROPERTY_FLAGS } from "../../../../shared/vocabulary/property-flags.ts";
import { shapeOfAttachment } from "../../../../shared/vocabulary/shape-of-attachment.ts";
import { determineMediaType, type MediaFamily } from "../conversion/determine-media-type.ts";
import type { TrackedAttachment } from "./attachment-tracker.ts";
import { dateOf } from "./email-entity.ts";
import type { ThreadedEmail } from "./threaded-email.ts";

const isPdf = (mimeType: string): boolean => /^application\/(?:x-)?pdf$/.test(mimeType);

const ENTITY_TYPES: Partial<Record<MediaFamily, MediaEntityType>> = {
  image: EntityType.Image,
  video: EntityType.Video,
  audio: EntityType.Audio,
};

export function resolveMboxEntityType(isPdfFile: boolean, family: MediaFamily): MediaEntityType {
  return isPdfFile ? EntityType.Pdf : (ENTITY_TYPES[family] ?? EntityType.File);
}

/** They follow the paragraphs of the mail, so their numbers go on from `firstSequence`. */
export function buildMboxAttachmentBlocks(
  email: ThreadedEmail,
  envelopeUid: string,
  attachments: readonly TrackedAttachment[],
  firstSequence: number,
): PluginBlockOutput[] {
  const time = dateOf(email);
  return attachments.map((attachment, index) => ({
    source_uid: `${envelopeUid}:attachment:${index}:${attachment.sha256.slice(0, 12)}`,
    content: attachment.originalName,
    ctime: time,
    mtime: time,
    structure_type: "sequence",
    is_boundary: false,
    is_entry: false,
    container: envelopeUid,
    sequence: firstSequence + index,
    metadata: describeAttachment(attachment, index),
  }));
}

function describeAttachment(attachment: TrackedAttachment, index: number): PluginBlockOutput["metadata"] {
  const { sha256, originalName, sizeBytes, mimeType } = attachment;
  const type = mimeType.toLowerCase();
  const resource_uri = resourceUriOf(sha256, originalName);
  const file = { filename: originalName, size_bytes: sizeBytes, mime_type: mimeType };
  const entityType = resolveMboxEntityType(isPdf(type), determineMediaType(originalName));
  const entity_properties = {
    location: createResourceMediaLocation(resource_uri),
    ...file,
    resource_uri,
    sha256,
  };
  return {
    entity: {
      type: EntityType.Attachment,
      subtype: "generic",
      properties: { ...file, platform: "mbox", resource_uri, sha256 },
    },
    shape: shapeOfAttachment(type),
    propertyFlags: {
      ...DEFAULT_PROPERTY_FLAGS,
      hasImage: type.startsWith("image/"),
      hasVideo: type.startsWith("video/"),
      hasAudio: type.startsWith("audio/"),
    },
    component_entities: [
      {
        component_id: generateComponentId(index, entityType),
        entity_type: entityType,
        entity_subtype: "email-attachment",
        entity_properties,
        relationship: "attachment",
        source: "metadata",
        placement: "appended",
        role: "attachment",
      },
    ],
    original: { originalName, sizeBytes, mimeType, sha256 },
    processed_data: { blockType: "attachment", datasource: "mbox", contentType: "raw" },
  };
}
