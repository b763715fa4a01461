/*
 * Turns a stored file of an event into a block of its own below the event's block. The event's
 * block supplies the times, the container and the source file; the file supplies the content and
 * the rest of the metadata. That metadata describes the file twice, as the block's entity and as
 * its one component, and both carry the same resource address, made from the hash and the name.
 */
import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import { resourceUriOf } from "../../packages/resource-file-name.ts";
import { EntityType } from "../../shared/vocabulary/entity-type.ts";
import { generateComponentId } from "../../shared/vocabulary/generate-component-id.ts";
import { inferMediaType } from "../../shared/vocabulary/infer-media-type.ts";
import { createResourceMediaLocation } from "../../shared/vocabulary/media-location.ts";
import { DEFAULT_PROPERTY_FLAGS } from "../../shared/vocabulary/property-flags.ts";
import { shapeOfAttachment } from "../../shared/vocabulary/shape-of-attachment.ts";
import type { AttachedFile } from "./attached-files.ts";

/** A file that stands below its event, as those of a mail do. */
export function buildAttachmentBlock(
  file: AttachedFile,
  event: PluginBlockOutput,
  sequence: number,
): PluginBlockOutput {
  // The event's id goes into the container and into the file's own id, so the event's block has to
  // be built first.
  const { ctime, mtime, source_uid: container } = event;
  // The id rests on the event and the content, not on the name: event "a" and a hash that starts
  // with 0123456789abcdef give "a:attachment:0123456789ab". A renamed file therefore keeps its id.
  return {
    source_uid: `${container}:attachment:${file.sha256.slice(0, 12)}`,
    content: file.originalName,
    ctime,
    mtime,
    container,
    sequence,
    structure_type: "sequence",
    is_boundary: false,
    is_entry: false,
    metadata: { ...describeAttachment(file), sourceFile: event.metadata?.sourceFile },
  };
}

function describeAttachment(file: AttachedFile): PluginBlockOutput["metadata"] {
  const { originalName: filename, mimeType: mime_type, sizeBytes: size_bytes, sha256 } = file;
  const resource_uri = resourceUriOf(sha256, filename);
  const facts = { filename, size_bytes, mime_type, resource_uri, sha256 };
  // The location goes to the component alone; the entity gets the bare facts.
  const entity_properties = { location: createResourceMediaLocation(resource_uri), ...facts };
  const entityType = inferMediaType(mime_type);
  return {
    entity: { type: EntityType.Attachment, subtype: "generic", properties: facts },
    shape: shapeOfAttachment(mime_type),
    propertyFlags: {
      ...DEFAULT_PROPERTY_FLAGS,
      hasImage: entityType === EntityType.Image,
      hasVideo: entityType === EntityType.Video,
      hasAudio: entityType === EntityType.Audio,
    },
    component_entities: [
      {
        component_id: generateComponentId(0, entityType),
        entity_type: entityType,
        entity_subtype: "event-attachment",
        entity_properties,
        relationship: "attachment",
        source: "metadata",
        placement: "appended",
        role: "attachment",
      },
    ],
    original: { ...file },
    processed_data: { blockType: "attachment", datasource: "ics-calendar", contentType: "raw" },
  };
}
