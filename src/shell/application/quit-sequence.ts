import type { ApplicationNotices } from "../api/application.ts";
import type { Cancellable } from "../api/notice.ts";
import type { ShellWindow } from "../api/window.ts";
import { cancellable } from "../notices/cancellable.ts";
import type { NoticeHub } from "../notices/notice-hub.ts";

const CLOSING_TIMEOUT_MS = 5_000;

/** Asks everyone who may object, closes the windows and then ends the application. */
export class QuitSequence {
  readonly #notices: NoticeHub<ApplicationNotices>;
  readonly #windows: () => readonly ShellWindow[];
  readonly #end: () => void;
  #isRunning = false;
  #isClosingWindows = false;
  #question: Cancellable | undefined;
  #isAskedAgain = false;

  constructor(
    notices: NoticeHub<ApplicationNotices>,
    windows: () => readonly ShellWindow[],
    end: () => void,
  ) {
    this.#notices = notices;
    this.#windows = windows;
    this.#end = end;
  }

  get isClosingWindows(): boolean {
    return this.#isClosingWindows;
  }

  start(): void {
    if (this.#isRunning) {
      // Whoever cancels a quit to prepare for it may be prepared before that quit has wound up.
      this.#isAskedAgain ||= this.#question?.cancelled ?? false;
      return;
    }
    this.#isRunning = true;
    setImmediate(() => this.#run());
  }

  async #run(): Promise<void> {
    if (this.#ask("quit-request") && (await this.#closeWindows()) && this.#ask("quit-pending")) {
      const lastWork: Promise<unknown>[] = [];
      this.#notices.emit("final-quit", { waitFor: (work) => lastWork.push(work) });
      await Promise.allSettled(lastWork);
      this.#end();
      return;
    }
    this.#isRunning = false;
    this.#question = undefined;
    if (this.#isAskedAgain) {
      this.#isAskedAgain = false;
      this.start();
    }
  }

  #ask(name: "quit-request" | "quit-pending"): boolean {
    this.#question = cancellable();
    this.#notices.emit(name, this.#question);
    return !this.#question.cancelled;
  }

  async #closeWindows(): Promise<boolean> {
    this.#isClosingWindows = true;
    try {
      for (const window of this.#windows()) {
        if (!(await this.#close(window))) return false;
      }
      return true;
    } finally {
      this.#isClosingWindows = false;
    }
  }

  /** False when a listener keeps the window open. */
  #close(window: ShellWindow): Promise<boolean> {
    if (window.isDestroyed()) return Promise.resolve(true);
    const { promise, resolve } = Promise.withResolvers<boolean>();
    const stopListening = [
      window.on("closed", () => resolve(true)),
      window.on("close", (notice) => {
        this.#question = notice;
        // The listeners after this one may still cancel.
        queueMicrotask(() => notice.cancelled && resolve(false));
      }),
    ];
    const overdue = setTimeout(() => window.destroy(), CLOSING_TIMEOUT_MS);
    window.close();
    return promise.finally(() => {
      clearTimeout(overdue);
      for (const stop of stopListening) stop();
    });
  }
}
