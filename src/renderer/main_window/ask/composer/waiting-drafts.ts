import { liveAnswers } from "../live/follow-answers.ts";
import type { Branch } from "../undo-branch.ts";
import type { Draft } from "./draft.ts";
import { dropFile } from "./kept-files.ts";

export interface SentDraft {
  readonly draft: Draft;
  /** Where it was written, if it has begun its conversation. */
  readonly begunAt?: string;
  /** Where it was to be asked, if it repeats a question. */
  readonly branch?: Branch;
}

/** The messages that haven't had their turn yet, by the ids of their answers: they may be taken back. */
const waiting = new Map<string, SentDraft>();

export function keepWhileWaiting(executionId: string, sent: SentDraft): void {
  waiting.set(executionId, sent);
  const stopWatching = liveAnswers.store.subscribe(() => {
    if (liveAnswers.store.value.get(executionId)?.state === "waiting") return;
    stopWatching();
    const attachments = takeWaiting(executionId)?.draft.attachments ?? [];
    for (const { kind, id } of attachments) if (kind === "file") void dropFile(id);
  });
}

/** Whoever takes one looks after its files. */
export function takeWaiting(executionId: string): SentDraft | undefined {
  const sent = waiting.get(executionId);
  waiting.delete(executionId);
  return sent;
}
