import { resourceUriOf } from "../../../packages/resource-file-name.ts";
import type { ComponentEntity, ComponentEntityProperties } from "../../../parsing/component-entity.ts";
import { resolveResourceIdentity } from "../../../shared/resource-identity.ts";
import { DatasourceSubtypes } from "../../../shared/vocabulary/datasource-subtypes.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { generateComponentId } from "../../../shared/vocabulary/generate-component-id.ts";
import { inferMediaType, type MediaEntityType } from "../../../shared/vocabulary/infer-media-type.ts";
import type { IMessageAttachmentMetadata, StoredAttachment } from "../attachments/attachment-records.ts";

const UNKNOWN_TYPE = "application/octet-stream";
const SUBTYPES = DatasourceSubtypes.iMessage;

/** What the database tells of an attachment, besides what all files have. */
export interface AttachmentProperties extends ComponentEntityProperties {
  readonly attachment_rowid: number;
  readonly attachment_guid: string;
  readonly availability: string;
  readonly uti_type?: string;
  readonly transfer_state?: number;
  readonly transfer_name?: string;
}

export type AttachmentComponent = ComponentEntity & { readonly entity_properties: AttachmentProperties };

export function getSubtypeForEntityType(entityType: MediaEntityType): string {
  if (entityType === EntityType.Video) return SUBTYPES.video;
  return entityType === EntityType.Audio ? SUBTYPES.audio : SUBTYPES.attachment;
}

/** An attachment as a part of its message. */
export function createAttachmentComponentEntity(
  attachment: IMessageAttachmentMetadata,
  index: number,
): AttachmentComponent {
  const entityType = entityTypeOf(attachment);
  const { originalName, mimeType, utiType, sizeBytes, transferState, transferName, isSticker } = attachment;
  return {
    component_id: generateComponentId(index, entityType),
    entity_type: entityType,
    entity_subtype: isSticker ? SUBTYPES.sticker : getSubtypeForEntityType(entityType),
    entity_properties: {
      filename: originalName,
      mime_type: mimeType,
      size_bytes: sizeBytes,
      attachment_rowid: attachment.attachmentRowId,
      attachment_guid: attachment.attachmentGuid,
      availability: attachment.availability ?? "available",
      ...(utiType && { uti_type: utiType }),
      ...(transferState != null && { transfer_state: transferState }),
      ...(transferName && { transfer_name: transferName }),
    },
    relationship: "media_attachment",
    placement: "inline",
    role: "media",
    source: "metadata",
  };
}

/** Adds where the files are stored, as far as they were found. */
export function enrichComponentEntitiesWithResourceUris(
  components: readonly AttachmentComponent[] | undefined,
  resourceRegistry: ReadonlyMap<number, StoredAttachment>,
): readonly AttachmentComponent[] | undefined {
  return components?.map((component) => {
    const properties = component.entity_properties;
    const resource = resourceRegistry.get(properties.attachment_rowid);
    if (!resource) return component;
    const { sha256, originalName, mimeType, sizeBytes } = resource;
    return {
      ...component,
      entity_properties: {
        ...properties,
        resource_uri: resourceUriOf(sha256, originalName),
        sha256,
        ...(mimeType && { mime_type: mimeType }),
        ...(sizeBytes && { size_bytes: sizeBytes }),
      },
    };
  });
}

function entityTypeOf({ mimeType, utiType }: IMessageAttachmentMetadata): MediaEntityType {
  if (mimeType && mimeType !== UNKNOWN_TYPE) return inferMediaType(mimeType);
  return utiType
    ? inferMediaType(resolveResourceIdentity({ originalName: "", uti: utiType }).mimeType)
    : "File";
}
