import type { AttachmentFormatter } from "./attachment-formatter.ts";
import { emptyElement, taggedElement } from "./tagged-element.ts";

export const BlockAttachmentFormatter: AttachmentFormatter<"block"> = {
  format(items, { blockId: id, display }) {
    const text = items.find(({ type }) => type === "text");
    const metadata = items.find(({ type }) => type === "metadata");
    const hasImage = items.some(({ type }) => type === "image");
    return [
      text && taggedElement("block_content", { id, display }, text.content),
      metadata && taggedElement("block_metadata", { id }, metadata.content),
      hasImage && emptyElement("block_image_reference", { id, available: "true" }),
    ]
      .filter(Boolean)
      .join("\n");
  },
};
