import type { AttachmentFormatter } from "./attachment-formatter.ts";
import { taggedElement } from "./tagged-element.ts";

export const FileAttachmentFormatter: AttachmentFormatter<"file"> = {
  format(items, { fileName: name, path, includePath, mimeType: mime_type, processingMode: processing }) {
    const file = items.find(({ type }) => type === "text" || type === "file");
    const attributes = { name, ...(includePath && { path }), mime_type, processing };
    return file ? taggedElement("file_content", attributes, file.content) : "";
  },
};
