import { unfinishedAnswerIdOf } from "../../../../../../shared/agent/turn-message-ids.ts";
import type { TurnPart } from "../../../../../../shared/agent/turn-parts.ts";
import type { MessagePosition } from "../../memory/history/message-position.ts";
import { messageContentToText } from "../../memory/history/summaries/message-content-to-text.ts";
import type { EngineStores } from "../engine-stores.ts";
import { attemptStage } from "../turns/attempt-stage.ts";
import { forgetAttempt } from "../turns/forget-attempt.ts";
import { timeAfter } from "../turns/write-answer.ts";

export interface DraftedAnswer {
  readonly executionId: string;
  readonly threadId: string;
  /** Where it stands, if it could be written. */
  readonly question: MessagePosition | undefined;
  /** Gives what there is of the answer by now. */
  readonly getParts: () => readonly TurnPart[];
}

type DraftStores = Pick<EngineStores, "connection" | "messageStore" | "messagePartsStore">;

const UNTIL_NEXT_SAVE_MS = 1000;

/** Keeps what is written of an answer while more of it comes: the application may end in the middle. */
export class AnswerDraft {
  readonly #stores: DraftStores;
  readonly #answer: DraftedAnswer;
  readonly #timer: NodeJS.Timeout;
  #saving: Promise<void> | undefined;
  #keptLength: number | undefined;
  #hasReplacedEarlier = false;

  constructor(stores: DraftStores, answer: DraftedAnswer) {
    this.#stores = stores;
    this.#answer = answer;
    this.#timer = setInterval(() => {
      this.#saving ??= this.#trySave();
    }, UNTIL_NEXT_SAVE_MS);
  }

  /** For what must not be forgotten, even if the application ends at once. */
  async save(): Promise<void> {
    await this.#saving;
    this.#saving ??= this.#trySave();
    await this.#saving;
  }

  /** To be called before the answer itself is kept. */
  async end(): Promise<void> {
    clearInterval(this.#timer);
    await this.#saving;
  }

  async #trySave(): Promise<void> {
    const { executionId } = this.#answer;
    await attemptStage(executionId, "Failed to persist the beginning of an answer", () => this.#save());
    this.#saving = undefined;
  }

  async #save(): Promise<void> {
    const { executionId, threadId, getParts } = this.#answer;
    const written = getParts();
    const text = written.flatMap((part) => (part.kind === "text" ? part.text : [])).join("\n\n");
    // An earlier attempt may have come further.
    this.#keptLength ??= await this.#measureEarlierDraft();
    if (text.length <= this.#keptLength || (await this.#isCleared())) return;
    await this.#writeText(text);
    if (!this.#hasReplacedEarlier)
      await forgetAttempt(this.#stores, { threadId, executionId, keepsWords: true });
    this.#hasReplacedEarlier = true;
    await this.#stores.messagePartsStore.writeParts(threadId, written);
    this.#keptLength = text.length;
    // The user may have cleared the conversation in the meantime.
    if (await this.#isCleared()) await forgetAttempt(this.#stores, { threadId, executionId });
  }

  /** With its question, the user has also cleared what is still written of the answer. */
  async #isCleared(): Promise<boolean> {
    const { question } = this.#answer;
    return !question || !(await this.#stores.messageStore.hasAny([question.id]));
  }

  async #measureEarlierDraft(): Promise<number> {
    const { executionId, threadId } = this.#answer;
    const earlier = await this.#stores.messageStore.getMessage(threadId, unfinishedAnswerIdOf(executionId));
    return earlier ? messageContentToText(earlier.content).length : 0;
  }

  async #writeText(content: string): Promise<void> {
    const { executionId, threadId, question } = this.#answer;
    await this.#stores.messageStore.append(threadId, [
      {
        id: unfinishedAnswerIdOf(executionId),
        role: "assistant",
        content,
        executionId,
        stepIndex: 0,
        tokenCount: null,
        createdAt: timeAfter(question),
      },
    ]);
  }
}
