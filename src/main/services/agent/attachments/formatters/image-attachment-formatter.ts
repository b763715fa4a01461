import type { AttachmentFormatter } from "./attachment-formatter.ts";
import { emptyElement } from "./tagged-element.ts";

export const ImageAttachmentFormatter: AttachmentFormatter<"image"> = {
  format(_, { altText, source, multiModal = false }) {
    const attributes = { alt: altText, source, multi_modal: String(multiModal) };
    const reference = emptyElement("image_reference", attributes);
    if (!altText) return reference;
    const description = `<description>${altText}</description>`;
    return ["<image_context>", reference, description, "</image_context>"].join("\n");
  },
};
