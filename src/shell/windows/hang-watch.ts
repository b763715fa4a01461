import type { CDPSession } from "puppeteer-core";
import type { NamedLogger } from "../../main/core/logging/named-logger.ts";

const ASKS_EVERY_MS = 5_000;
const ANSWER_TAKES_AT_MOST_MS = 10_000;

export interface HangWatchOptions {
  readonly session: CDPSession;
  /** Whether the page has a good reason not to answer. */
  readonly isExcused: () => boolean;
  readonly logger: NamedLogger;
}

/** Stops a script that never ends: until then the user can't even close the page's window. */
export class HangWatch {
  readonly #options: HangWatchOptions;
  #timer: NodeJS.Timeout | undefined;
  #isAsking = false;

  constructor(options: HangWatchOptions) {
    this.#options = options;
  }

  start(): void {
    this.#timer ??= setInterval(() => void this.#ask(), ASKS_EVERY_MS).unref();
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
  }

  async #ask(): Promise<void> {
    const { session, isExcused, logger } = this.#options;
    if (this.#isAsking || isExcused()) return;
    this.#isAsking = true;
    try {
      await session.send("Runtime.evaluate", { expression: "0" }, { timeout: ANSWER_TAKES_AT_MOST_MS });
    } catch {
      if (!this.#timer || isExcused()) return;
      logger.error("A page no longer answered; its running script was stopped");
      await session.send("Runtime.terminateExecution").catch(() => {});
    } finally {
      this.#isAsking = false;
    }
  }
}
