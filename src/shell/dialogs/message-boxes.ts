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
      await fitToContent(window);
      window.show();
      window.focus();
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

async function fitToContent(window: ShellWindow): Promise<void> {
  const height = await window.page.run("document.querySelector('main').offsetHeight");
  const bounds = window.getBounds();
  window.setBounds({ ...bounds, height: Number(height) });
}
