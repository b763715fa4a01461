import type { HistoryMessage } from "../../../../../shared/agent/agent-threads.ts";
import type { MessageAttachment } from "../../../../../shared/agent/message-attachment.ts";
import { questionIdOf } from "../../../../../shared/agent/turn-message-ids.ts";
import type { LiveAnswer } from "../live/live-answers.ts";
import { textOfMessage } from "./text-of-message.ts";

export interface AskedQuestion {
  /** Only what is kept has one. */
  readonly messageId?: string;
  readonly text: string;
  readonly attachments?: readonly MessageAttachment[] | undefined;
}

/** A question, with what the assistant answered to it, or something that stands alone. */
export interface Turn {
  /** The same while it is written and when it is read again. */
  readonly id: string;
  readonly askedAt: number;
  readonly question?: AskedQuestion;
  /** Names the answer's run, where one is known. */
  readonly executionId?: string;
  readonly answer?: HistoryMessage;
  /** What neither the person nor the assistant has said, such as a summary of what was said before. */
  readonly notice?: string;
}

const QUESTION_ID = new RegExp(`^(.+)${questionIdOf("")}$`, "s");

/** Puts what is kept and what is still being written into one row of turns. */
export function listTurns(messages: readonly HistoryMessage[], live: readonly LiveAnswer[]): readonly Turn[] {
  const turns: Turn[] = [];
  for (const message of messages) addMessage(turns, message);
  const known = new Set(turns.map(({ id }) => id));
  const isAnswering = live.some(({ state }) => state === "writing" || state === "paused");
  // What waits for an answer of the same conversation stands above the field, where it can be taken back.
  const added = live.filter(
    ({ executionId, state }) => !known.has(executionId) && !(isAnswering && state === "waiting"),
  );
  return [...turns, ...added.map(toTurn)];
}

function addMessage(turns: Turn[], message: HistoryMessage): void {
  const { id, role, timestamp: askedAt } = message;
  const text = textOfMessage(message);
  const last = turns.at(-1);
  if (role === "user") {
    const executionId = message.executionId ?? QUESTION_ID.exec(id)?.[1];
    const question = { messageId: id, text, attachments: message.attachments };
    turns.push({ id: executionId ?? id, askedAt, question, ...(executionId && { executionId }) });
  } else if (role === "system") {
    turns.push({ id, askedAt, notice: text });
  } else if (last?.question && !last.answer && isAnswerTo(last, message)) {
    turns[turns.length - 1] = { ...last, answer: message };
  } else {
    const { executionId } = message;
    // Its question may be further up, and is read later.
    const key = executionId && !turns.some((turn) => turn.id === executionId) ? executionId : id;
    turns.push({ id: key, askedAt, answer: message, ...(executionId && { executionId }) });
  }
}

const isAnswerTo = ({ executionId }: Turn, answer: HistoryMessage): boolean =>
  !executionId || !answer.executionId || executionId === answer.executionId;

const toTurn = ({ executionId, prompt, askedAt, attachments }: LiveAnswer): Turn => ({
  id: executionId,
  executionId,
  askedAt,
  question: { text: prompt, attachments },
});
