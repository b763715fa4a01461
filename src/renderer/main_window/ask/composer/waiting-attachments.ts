import { liveAnswers } from "../live/follow-answers.ts";
import type { Attachment } from "./attachment.ts";
import { dropFile } from "./kept-files.ts";

/** What went with messages that haven't had their turn yet, by the ids of their answers: they may be taken back. */
const waiting = new Map<string, readonly Attachment[]>();

export function keepWhileWaiting(executionId: string, attachments: readonly Attachment[]): void {
  if (attachments.length === 0) return;
  waiting.set(executionId, attachments);
  const stopWatching = liveAnswers.store.subscribe(() => {
    if (liveAnswers.store.value.get(executionId)?.state === "waiting") return;
    stopWatching();
    for (const { kind, id } of takeWaiting(executionId)) if (kind === "file") void dropFile(id);
  });
}

/** Whoever takes them looks after their files. */
export function takeWaiting(executionId: string): readonly Attachment[] {
  const attachments = waiting.get(executionId) ?? [];
  waiting.delete(executionId);
  return attachments;
}
