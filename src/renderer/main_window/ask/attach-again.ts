/*
 * Turns the attachments of an earlier question into references that can be sent with a new one.
 * Entries are referred to by id, while files are read again through their grant and uploaded anew.
 * What can't be read is left out and named in a warning, and the rest still goes along.
 */
import type { AttachmentRef } from "../../../../shared/agent/attachment-ref.ts";
import type { MessageAttachment } from "../../../../shared/agent/message-attachment.ts";
import { AgentIpcChannel } from "../../../../shared/channels/agent.ts";
import { ask } from "../bridge/ask.ts";
import { listNames } from "../formats/list-names.ts";
import { notify } from "../notifications/notify.ts";

/** What went with a question goes with it again. What is gone is named. */
export async function attachAgain(attachments: readonly MessageAttachment[] = []): Promise<AttachmentRef[]> {
  const refs = await Promise.all(attachments.map(toRef));
  // Promise.all keeps the order, so refs[index] belongs to attachments[index]. A request that
  // rejects fails the whole call instead of counting as lost.
  const lost = attachments.filter((_, index) => refs[index] === undefined);
  if (lost.length > 0) {
    const names = listNames(lost.map(({ name }) => name));
    notify("warning", `${names} could not be attached again: there is no copy any more.`);
  }
  return refs.filter((ref) => ref !== undefined);
}

async function toRef(attachment: MessageAttachment): Promise<AttachmentRef | undefined> {
  const { kind, name: display, blockId, grantId } = attachment;
  if (blockId) return { type: "block", display, blockId };
  // Without a grant nothing is asked, and the attachment counts as lost just like a file that is
  // gone.
  const file = grantId && (await ask(AgentIpcChannel.READ_ATTACHED_FILE, { grantId }));
  if (!file) return undefined;
  const upload = { data: file.data, fileName: file.name, mimeType: file.mimeType ?? "" };
  return kind === "image"
    ? { type: "image", display, source: { type: "pendingUpload", upload } }
    : { type: "file", display, pendingUpload: upload };
}
