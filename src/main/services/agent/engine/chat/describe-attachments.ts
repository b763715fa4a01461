import type { AttachmentRef } from "../../../../../../shared/agent/attachment-ref.ts";
import {
  type MessageAttachment,
  toMessageAttachment,
} from "../../../../../../shared/agent/message-attachment.ts";
import { NOTHING_READS_ON } from "../../../vault-query/reading/tell-part.ts";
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
    const id = ref.type === "block" ? `block-${ref.blockId}` : `attachment-${index + 1}`;
    const { grantId, readsOn } = entries.find(({ attachmentId }) => attachmentId === id) ?? {};
    return {
      ...toMessageAttachment(ref),
      // Of an entry, no file is kept.
      ...(grantId && ref.type !== "block" && { grantId }),
      ...(readsOn && { canBeReadOn: readsOn !== NOTHING_READS_ON }),
    };
  });
}
