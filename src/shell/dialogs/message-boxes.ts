import type { MessageBoxOptions } from "../api/dialogs.ts";
import type { ShellWindow } from "../api/window.ts";
import { buttonsOf, dismissalOf, MESSAGE_BOX_SCRIPT, messageBoxPage } from "./message-box-page.ts";
import type { QuestionWindows } from "./question-windows.ts";

/** Message boxes are windows of our own: fast, and with as many buttons as asked for. */
export class MessageBoxes {
  readonly #questions: QuestionWindows;

  constructor(questions: QuestionWindows) {
    this.#questions = questions;
  }

  /** The index of the pressed button, or what a dismissal stands for. */
  async show(options: MessageBoxOptions, parent?: ShellWindow): Promise<number> {
    const page = messageBoxPage(options);
    const pressed = await this.#questions.ask(
      { title: options.title, page, script: MESSAGE_BOX_SCRIPT },
      parent,
    );
    return typeof pressed === "number" && buttonsOf(options)[pressed] !== undefined
      ? pressed
      : dismissalOf(options);
  }
}
