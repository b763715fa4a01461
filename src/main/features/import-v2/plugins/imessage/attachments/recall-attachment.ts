/*
 * Finds, in the vault's block of the message, the component with the GUID of the attachment, and
 * makes of it a record that can stand in for reading the file. Without a message, a known block or
 * a matching component, the properties are all missing and the answer is undefined.
 */
import type { PluginContext } from "../../../framework/plugin-context.ts";
import type { AttachmentProperties } from "../entities/attachment-entities.ts";
import type { IMessageAttachmentMetadata, RecalledAttachment } from "./attachment-records.ts";

/** What the vault has of an attachment from an earlier import. */
export function recallAttachment(
  { attachmentGuid, messageGuid }: IMessageAttachmentMetadata,
  { knownBlocks }: Pick<PluginContext, "knownBlocks">,
): RecalledAttachment | undefined {
  const components = (messageGuid && knownBlocks?.metadataOf(messageGuid)?.component_entities) || [];
  const { filename, mime_type, size_bytes, sha256, resource_uri, transfer_state } =
    components
      .map(({ entity_properties }) => entity_properties as AttachmentProperties | undefined)
      .find((properties) => properties?.attachment_guid === attachmentGuid) ?? {};
  // Hash, resource and name are indispensable, while a missing type or size becomes "" or 0.
  if (!sha256 || !resource_uri || !filename) return undefined;
  return {
    originalName: filename,
    mimeType: mime_type ?? "",
    sizeBytes: size_bytes ?? 0,
    sha256,
    transferState: transfer_state ?? null,
  };
}
