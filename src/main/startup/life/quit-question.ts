import { showHidden } from "../../../../shared/show-hidden.ts";
import type { Cancellable } from "../../../shell/api/notice.ts";
import type { ShellWindow } from "../../../shell/api/window.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { listUnfinishedWork, type UnfinishedWork } from "./unfinished-work.ts";

const BUTTONS = ["Keep running", "Quit"];

/** Asks before a closing window ends the application, if that would cut off work. */
export class QuitQuestion {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.lifecycle");
  #isOpen = false;
  #isClosingAgreed = false;

  /** The window stays until the user has agreed to quit. */
  holdBack(window: ShellWindow, notice: Cancellable): void {
    if (this.#isClosingAgreed) return;
    const work = listUnfinishedWork();
    if (work.length === 0) return;
    notice.cancel();
    if (this.#isOpen) return;
    this.#isOpen = true;
    void this.#ask(window, work).finally(() => {
      this.#isOpen = false;
    });
  }

  async #ask(window: ShellWindow, work: readonly UnfinishedWork[]): Promise<void> {
    const message = explain(await Promise.all(work.map(describe)));
    // A window that has ended by itself, after a crash for one, can't be held back.
    if (window.isDestroyed()) return;
    const isConfirmed = await this.#isQuitConfirmed(window, message);
    this.#logger.info("Quitting would cut off work, and the user was asked", { message, isConfirmed });
    if (!isConfirmed) return;
    this.#isClosingAgreed = true;
    window.close();
    // Should another window have come meanwhile, the application goes on with that.
    this.#isClosingAgreed = false;
  }

  async #isQuitConfirmed(window: ShellWindow, message: string): Promise<boolean> {
    const question = { type: "question", title: "Quit Kestrune?", message, buttons: BUTTONS } as const;
    try {
      const answer = await getPlatformShell().dialogs.messageBox(
        { ...question, defaultId: 0, cancelId: 0, noLink: true },
        window,
      );
      return BUTTONS[answer] === "Quit";
    } catch (error) {
      this.#logger.error("The user could not be asked, and wanted to quit", { error });
      return true;
    }
  }
}

/** As in “import of “Mail””. */
async function describe({ kind, name }: UnfinishedWork): Promise<string> {
  const found = await Promise.resolve(name).catch(() => undefined);
  return found ? `${kind} of “${showHidden(found)}”` : kind;
}

function explain(work: readonly string[]): string {
  const [first, second] = work;
  if (work.length === 1) {
    return `The ${first} is still running. If you quit now, it has to begin again.`;
  }
  const others = work.length === 2 ? `the ${second}` : `${work.length - 1} other tasks`;
  return `The ${first} and ${others} are still running. If you quit now, they have to begin again.`;
}
