import type { RequestHub } from "../api/request-hub.ts";
import type { ShellWindow, ShellWindows } from "../api/window.ts";

const ANSWER_CHANNEL = "question:answer";
const FIRST_SIZE = { width: 460, height: 200 };

export interface Question {
  readonly title?: string;
  readonly page: string;
  /** Runs in the page before it loads; its `answer(value)` ends the question. */
  readonly script: string;
}

/** Small windows of our own that ask the user something. */
export class QuestionWindows {
  readonly #windows: ShellWindows;
  readonly #answers = new Map<number, (value: unknown) => void>();

  constructor(windows: ShellWindows, requests: RequestHub) {
    this.#windows = windows;
    requests.handle(ANSWER_CHANNEL, ({ sender }, value) => this.#answers.get(sender.id)?.(value));
  }

  /** Nothing when the user has closed the window instead. */
  async ask({ title, page, script }: Question, parent?: ShellWindow): Promise<unknown> {
    const window = await this.#windows.create({
      ...FIRST_SIZE,
      title,
      center: true,
      show: false,
      resizable: false,
      listed: false,
      modal: parent !== undefined,
      parent,
      page: {
        bridgeScript: `const answer = (value) => request(${JSON.stringify(ANSWER_CHANNEL)}, value);\n${script}`,
      },
    });
    const { promise, resolve } = Promise.withResolvers<unknown>();
    this.#answers.set(window.id, resolve);
    window.on("closed", () => resolve(undefined));
    try {
      await window.page.load(`data:text/html;charset=utf-8,${encodeURIComponent(page)}`);
      await fitToContent(window, parent);
      window.show();
      return await promise;
    } finally {
      this.#answers.delete(window.id);
      window.destroy();
    }
  }
}

/** Gives the window its page's height, in the middle of its parent or of the screen. */
async function fitToContent(window: ShellWindow, parent?: ShellWindow): Promise<void> {
  const height = Number(await window.page.run("document.querySelector('main').offsetHeight"));
  const { width } = window.getBounds();
  const around = (parent ?? window).getBounds();
  window.setBounds({
    width,
    height,
    x: Math.round(around.x + (around.width - width) / 2),
    y: Math.round(around.y + (around.height - height) / 2),
  });
}
