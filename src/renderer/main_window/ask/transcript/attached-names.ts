import type { AttachmentRef } from "../../../../../shared/agent/attachment-ref.ts";
import { remembered } from "../../bridge/remembered.ts";

const KEPT_QUESTIONS = 500;

/** What was sent with a question, by the id of its execution. Conversations themselves keep no names of it. */
export const attachedNames = remembered<Readonly<Record<string, readonly string[]>>>("ask-attached", {});

export function noteAttached(executionId: string, attachments: readonly AttachmentRef[] = []): void {
  if (attachments.length === 0) return;
  const names = [...new Set(attachments.map(({ display = "Attachment" }) => display))];
  attachedNames.set((known) => {
    const latest = Object.entries(known).slice(-KEPT_QUESTIONS + 1);
    return Object.fromEntries([...latest, [executionId, names]]);
  });
}
