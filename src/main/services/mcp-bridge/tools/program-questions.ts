import type { QuestionLimit } from "../../action-registry/action-registry.ts";

const MOST_OPEN = 10;

/** Keeps AI programs from burying the user in questions, however many of them there are. */
export class ProgramQuestions {
  #openCount = 0;

  /** For a program that may disconnect: what it has asked is withdrawn then, and what was allowed goes on. */
  limitFor(disconnected: AbortSignal | undefined): QuestionLimit {
    return (ask) => (this.#openCount < MOST_OPEN ? this.#count(ask(disconnected)) : undefined);
  }

  async #count<Answer>(answer: Promise<Answer>): Promise<Answer> {
    this.#openCount += 1;
    try {
      return await answer;
    } finally {
      this.#openCount -= 1;
    }
  }
}
