import type { CDPSession } from "puppeteer-core";
import type { NamedLogger } from "../../main/core/logging/named-logger.ts";

const LOOKS_EVERY_MS = 5_000;
const PATIENCE_LOOKS = 2;

export interface HangWatchOptions {
  readonly session: CDPSession;
  /** Whether the page has a good reason not to answer. */
  readonly isExcused: () => boolean;
  /** A page whose script was stopped amid its work may show nothing new any more. */
  readonly reopen: () => void;
  readonly logger: NamedLogger;
}

/** Stops a script that never ends: until then the user can't even close the page's window. */
export class HangWatch {
  readonly #options: HangWatchOptions;
  #timer: NodeJS.Timeout | undefined;
  #awaitsAnswer = false;
  /** Counted instead of timed: an answer may lie unread while the machine slept or we were busy. */
  #looksInVain = 0;
  #wasStopped = false;

  constructor(options: HangWatchOptions) {
    this.#options = options;
  }

  start(): void {
    this.#timer ??= setInterval(() => this.#look(), LOOKS_EVERY_MS).unref();
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
    this.#looksInVain = 0;
    this.#wasStopped = false;
  }

  #look(): void {
    if (!this.#awaitsAnswer) {
      // By now, a window that the user wanted to close meanwhile is gone.
      if (this.#wasStopped) this.#options.reopen();
      this.#wasStopped = false;
      this.#ask();
    } else if (this.#options.isExcused()) this.#looksInVain = 0;
    else void this.#count();
  }

  /** Only once all has been read that the page has sent: behind a large file, its answer may come much later. */
  async #count(): Promise<void> {
    // This one the browser answers itself, whatever the page does, and in its turn.
    await this.#options.session.send("Target.getTargetInfo", undefined, { timeout: 0 }).catch(() => {});
    if (this.#awaitsAnswer && ++this.#looksInVain === PATIENCE_LOOKS) this.#stopScript();
  }

  #ask(): void {
    this.#awaitsAnswer = true;
    const settle = () => {
      this.#awaitsAnswer = false;
      this.#looksInVain = 0;
    };
    this.#options.session.send("Runtime.evaluate", { expression: "0" }, { timeout: 0 }).then(settle, settle);
  }

  #stopScript(): void {
    const { session, logger } = this.#options;
    this.#wasStopped = true;
    logger.error("A page no longer answered; its running script was stopped");
    session.send("Runtime.terminateExecution").catch(() => {});
  }
}
