import { unfinishedAnswerIdOf } from "../../../../../../shared/agent/turn-message-ids.ts";
import { messageContentToText } from "../../memory/history/summaries/message-content-to-text.ts";
import type { EngineStores } from "../engine-stores.ts";
import type { LiveAnswers } from "../live-answers.ts";
import { attemptStage } from "../turns/attempt-stage.ts";
import { forgetAttempt } from "../turns/forget-attempt.ts";
import type { StartedChat } from "./started-chat.ts";

export interface AnswerDraftParts {
  readonly stores: Pick<EngineStores, "connection" | "messageStore" | "messagePartsStore">;
  readonly answers: Pick<LiveAnswers, "getParts">;
}

type DraftedChat = Pick<StartedChat, "executionId" | "input" | "question">;

const UNTIL_NEXT_SAVE_MS = 1000;

/** Keeps what is written of an answer while more of it comes: the application may end in the middle. */
export class AnswerDraft {
  readonly #parts: AnswerDraftParts;
  readonly #chat: DraftedChat;
  readonly #timer: NodeJS.Timeout;
  #saving: Promise<void> | undefined;
  #keptLength: number | undefined;
  #hasReplacedEarlier = false;

  constructor(parts: AnswerDraftParts, chat: DraftedChat) {
    this.#parts = parts;
    this.#chat = chat;
    this.#timer = setInterval(() => {
      this.#saving ??= this.#trySave();
    }, UNTIL_NEXT_SAVE_MS);
  }

  /** To be called before the answer itself is kept. */
  async end(): Promise<void> {
    clearInterval(this.#timer);
    await this.#saving;
  }

  async #trySave(): Promise<void> {
    const { executionId } = this.#chat;
    await attemptStage(executionId, "Failed to persist the beginning of an answer", () => this.#save());
    this.#saving = undefined;
  }

  async #save(): Promise<void> {
    const { stores, answers } = this.#parts;
    const { executionId, input } = this.#chat;
    const { threadId } = input;
    const written = answers.getParts(executionId);
    const text = written.flatMap((part) => (part.kind === "text" ? part.text : [])).join("\n\n");
    // An earlier attempt may have come further.
    this.#keptLength ??= await this.#measureEarlierDraft();
    if (text.length <= this.#keptLength || (await this.#isCleared())) return;
    await this.#writeText(text);
    if (!this.#hasReplacedEarlier) await forgetAttempt(stores, { threadId, executionId, keepsWords: true });
    this.#hasReplacedEarlier = true;
    await stores.messagePartsStore.writeParts(threadId, written);
    this.#keptLength = text.length;
  }

  /** With its question, the user has also cleared what is still written of the answer. */
  async #isCleared(): Promise<boolean> {
    const { question } = this.#chat;
    return !question || !(await this.#parts.stores.messageStore.hasAny([question.id]));
  }

  async #measureEarlierDraft(): Promise<number> {
    const { executionId, input } = this.#chat;
    const { messageStore } = this.#parts.stores;
    const earlier = await messageStore.getMessage(input.threadId, unfinishedAnswerIdOf(executionId));
    return earlier ? messageContentToText(earlier.content).length : 0;
  }

  async #writeText(content: string): Promise<void> {
    const { executionId, input, question } = this.#chat;
    // The clock may have been set back since the question.
    const now = Math.max(Date.now(), question ? Date.parse(question.createdAt) : 0) + 1;
    await this.#parts.stores.messageStore.append(input.threadId, [
      {
        id: unfinishedAnswerIdOf(executionId),
        role: "assistant",
        content,
        executionId,
        stepIndex: 0,
        tokenCount: null,
        createdAt: new Date(now).toISOString(),
      },
    ]);
  }
}
