import type { MessageBoxOptions } from "../api/dialogs.ts";
import type { RequestHub } from "../api/request-hub.ts";
import type { ShellWindow, ShellWindows } from "../api/window.ts";
import {
  ANSWER_CHANNEL,
  buttonsOf,
  dismissalOf,
  MESSAGE_BOX_SCRIPT,
  messageBoxPage,
} from "./message-box-page.ts";

const FIRST_SIZE = { width: 460, height: 200 };

/** Message boxes are small windows of our own: fast, and with as many buttons as asked for. */
export class MessageBoxes {
  readonly #windows: ShellWindows;
  readonly #answers = new Map<number, (pressed: number | undefined) => void>();

  constructor(windows: ShellWindows, requests: RequestHub) {
    this.#windows = windows;
    requests.handle(ANSWER_CHANNEL, ({ sender }, pressed?: number) =>
      this.#answers.get(sender.id)?.(pressed),
    );
  }

  /** The index of the pressed button, or what a dismissal stands for. */
  async show(options: MessageBoxOptions, parent?: ShellWindow): Promise<number> {
    const window = await this.#windows.create({
      ...FIRST_SIZE,
      title: options.title,
      center: true,
      show: false,
      resizable: false,
      listed: false,
      modal: parent !== undefined,
      parent,
      page: { bridgeScript: MESSAGE_BOX_SCRIPT },
    });
    const { promise, resolve } = Promise.withResolvers<number | undefined>();
    this.#answers.set(window.id, resolve);
    window.on("closed", () => resolve(undefined));
    try {
      await window.page.load(`data:text/html;charset=utf-8,${encodeURIComponent(messageBoxPage(options))}`);
      await fitToContent(window, parent);
      window.show();
      const pressed = await promise;
      return pressed !== undefined && buttonsOf(options)[pressed] !== undefined
        ? pressed
        : dismissalOf(options);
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
