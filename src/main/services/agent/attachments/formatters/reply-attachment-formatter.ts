/*
 * Quotes the first text item given to it inside a reply_to_message element, or gives an empty
 * string without one.
 */
import type { AttachmentFormatter } from "./attachment-formatter.ts";
import { taggedElement } from "./tagged-element.ts";

export const ReplyAttachmentFormatter: AttachmentFormatter<"reply"> = {
  format(items, { messageId: id, timestamp, role }) {
    const text = items.find(({ type }) => type === "text");
    return text ? taggedElement("reply_to_message", { id, timestamp, role }, text.content) : "";
  },
};
