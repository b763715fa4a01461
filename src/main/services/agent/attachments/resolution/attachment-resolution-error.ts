import type { AttachmentRef } from "../../../../../../shared/agent/attachment-ref.ts";
import { escapeXmlText } from "../../agents/escape-xml-text.ts";

/** Why something that was attached doesn't reach the model, or not as it should. */
export interface AttachmentResolutionError {
  readonly code:
    | "unsupported_reference"
    | "too_many_files"
    | "unsupported_mime"
    | "invalid_upload"
    | "too_large"
    | "too_many_tokens"
    | "processing_failed";
  /** Its place among the attachments of the message, or -1 where all of them are concerned. */
  readonly referenceIndex: number;
  readonly attachmentType: AttachmentRef["type"] | "processor" | "workspace" | "grant";
  readonly displayName: string | null;
  readonly message: string;
}

export const WHOLE_TURN = -1;

export function attachmentRefLabel(ref: AttachmentRef): string | null {
  if (ref.display) return ref.display;
  switch (ref.type) {
    case "file":
      return ref.pendingUpload?.fileName ?? null;
    case "image":
      return (ref.source.type === "pendingUpload" && ref.source.upload?.fileName) || null;
    case "block":
      return `Block ${ref.blockId}`;
    case "resource":
      return ref.resourceUri;
    case "folder":
      return ref.path || "folder";
    default:
      return null;
  }
}

/** Tells a model what it doesn't get to read, so that it can tell the user. */
export function formatAttachmentResolutionErrors(errors: readonly AttachmentResolutionError[]): string {
  return [
    "<attachment_resolution_errors>",
    ...errors.map(formatError),
    "</attachment_resolution_errors>",
  ].join("\n");
}

function formatError(error: AttachmentResolutionError): string {
  const { referenceIndex, code, attachmentType, displayName, message } = error;
  const name = displayName ? ` name="${escapeXmlText(displayName)}"` : "";
  const attributes = `index="${referenceIndex}" code="${code}" type="${attachmentType}"${name}`;
  return `  <attachment_error ${attributes}>${escapeXmlText(message)}</attachment_error>`;
}
