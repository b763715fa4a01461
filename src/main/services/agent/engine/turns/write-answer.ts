import { answerIdOf, unfinishedAnswerIdOf } from "../../../../../../shared/agent/turn-message-ids.ts";
import type { DatabaseAPI } from "../../../../database/database-api.ts";
import type { MessagePosition } from "../../memory/history/message-position.ts";
import type { EngineStores } from "../engine-stores.ts";
import { type AnswerToAnnotate, annotateAnswer } from "./annotate-answer.ts";
import { attemptStage } from "./attempt-stage.ts";
import { deleteAttempt, forgetAttempt } from "./forget-attempt.ts";

export interface AnswerPlaces {
  readonly stores: EngineStores;
  /** Knows what an answer cites. */
  readonly database: Pick<DatabaseAPI, "vault">;
}

export interface AnswerToWrite extends Omit<AnswerToAnnotate, "steps"> {
  readonly vaultId: string;
  readonly steps: readonly (AnswerToAnnotate["steps"][number] & {
    readonly modelResponse: { readonly toolCalls: readonly unknown[] };
  })[];
  readonly question: MessagePosition | undefined;
  readonly stepIndex: number;
  /** What was stopped or has failed is no answer yet: whoever goes on reads it. */
  readonly isFinished: boolean;
}

const FAILURES: Readonly<Record<AnswerToWrite["name"], string>> = {
  "assistant message": "Failed to persist assistant message",
  "external assistant message": "Failed to persist external runtime assistant message",
};

/** Keeps what was said, whoever has said it, in the place of an earlier attempt. Gives what it points at. */
export async function writeAnswer(
  { stores, database }: AnswerPlaces,
  answer: AnswerToWrite,
): Promise<Awaited<ReturnType<typeof annotateAnswer>>> {
  const { executionId, threadId, vaultId, text, steps, name, question, stepIndex, isFinished } = answer;
  if (!text) {
    // An attempt that was stopped at once takes the place of none.
    if (!steps.some(({ modelResponse }) => modelResponse.toolCalls.length > 0)) return {};
    await attemptStage(executionId, "Failed to remove an earlier attempt", () =>
      forgetAttempt(stores, { threadId, executionId, keepsWords: true }),
    );
    return {};
  }
  const notes = await annotateAnswer(answer, () => database.vault(vaultId));
  const said = {
    id: isFinished ? answerIdOf(executionId) : unfinishedAnswerIdOf(executionId),
    role: "assistant",
    content: text,
    stepIndex,
    tokenCount: null,
    createdAt: timeAfter(question),
    executionId,
    ...notes,
  } as const;
  await attemptStage(executionId, FAILURES[name], () =>
    stores.messageStore.append(threadId, [said], deleteAttempt({ threadId, executionId })),
  );
  return notes;
}

/** Now, or right behind the question: the clock may have been set back since. */
export function timeAfter(question: MessagePosition | undefined): string {
  return new Date(Math.max(Date.now(), question ? Date.parse(question.createdAt) : 0) + 1).toISOString();
}
