import { showHidden } from "../../../../shared/show-hidden.ts";
import type { Cancellable } from "../../../shell/api/notice.ts";
import type { ShellWindow } from "../../../shell/api/window.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { listUnfinishedWork, type UnfinishedWork } from "./unfinished-work.ts";

const ENDINGS = {
  quit: { title: "Quit Kestrune?", condition: "If you quit now", button: "Quit" },
  restart: { title: "Restart Kestrune?", condition: "If Kestrune restarts now", button: "Restart" },
} as const;

const logger = OTelLoggerFactory.getLogger("kestrune.lifecycle");

/** Asks before its user ends the application, if that would cut off work. */
export class QuitQuestion {
  #isOpen = false;
  #isAgreed = false;

  /** Whatever ends the application waits until the user has agreed, and is done again then. */
  holdBack(window: ShellWindow, notice: Cancellable, end: () => void): void {
    if (this.#isAgreed || listUnfinishedWork().length === 0) return;
    notice.cancel();
    if (this.#isOpen) return;
    this.#isOpen = true;
    void this.#ask(window, end).finally(() => {
      this.#isOpen = false;
    });
  }

  async #ask(window: ShellWindow, end: () => void): Promise<void> {
    if (!(await isEndAgreed("quit", window))) return;
    this.#isAgreed = true;
    end();
    // Should another window have come meanwhile, the application goes on with that.
    this.#isAgreed = false;
  }
}

/** Whether the application may end now. The user is asked only if that would cut off work. */
export async function isEndAgreed(ending: keyof typeof ENDINGS, window?: ShellWindow): Promise<boolean> {
  const work = await Promise.all(listUnfinishedWork().map(describe));
  // A window that has ended by itself, after a crash for one, can't be held back.
  if (window?.isDestroyed()) return false;
  if (work.length === 0) return true;
  const { title, condition, button } = ENDINGS[ending];
  const message = explain(work, condition);
  const question = { type: "question", title, message, buttons: ["Keep running", button] } as const;
  try {
    const options = { ...question, defaultId: 0, cancelId: 0, noLink: true };
    const isAgreed = (await getPlatformShell().dialogs.messageBox(options, window)) === 1;
    logger.info("To end now would cut off work, and the user was asked", { message, isAgreed });
    return isAgreed;
  } catch (error) {
    logger.error("The user could not be asked, and wanted the application to end", { error });
    return true;
  }
}

/** As in “import of “Mail””. */
async function describe({ kind, name }: UnfinishedWork): Promise<string> {
  const found = await Promise.resolve(name).catch(() => undefined);
  const work = found ? `${kind} of “${showHidden(found)}”` : kind;
  return kind === "return" ? `${work} to an earlier state` : work;
}

function explain(work: readonly string[], condition: string): string {
  const [first, second] = work;
  if (work.length === 1) return `The ${first} is still running. ${condition}, it has to begin again.`;
  const other = second === first ? "another one" : `the ${second}`;
  const others = work.length === 2 ? other : `${work.length - 1} other tasks`;
  return `The ${first} and ${others} are still running. ${condition}, they have to begin again.`;
}
