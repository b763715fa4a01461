import type { AttachmentRef } from "../../../../../../shared/agent/attachment-ref.ts";
import {
  type MessageAttachment,
  toMessageAttachment,
} from "../../../../../../shared/agent/message-attachment.ts";
import type { TurnAttachmentResolution } from "../../attachments/resolution/turn-attachment-input.ts";

/** What a conversation remembers of the things that went with a question, with the files that were kept of them. */
export function describeAttachments(
  refs: readonly AttachmentRef[] = [],
  { entries, errors }: Pick<TurnAttachmentResolution, "entries" | "errors"> = { entries: [], errors: [] },
): MessageAttachment[] {
  if (errors.some(({ code }) => code === "too_many_tokens")) {
    return refs.map((ref) => ({ ...toMessageAttachment(ref), isTooMuch: true }));
  }
  return refs.map((ref, index) => {
    const kept = entries.find(({ attachmentId }) => attachmentId === `attachment-${index + 1}`);
    return { ...toMessageAttachment(ref), ...(kept && { grantId: kept.grantId }) };
  });
}
