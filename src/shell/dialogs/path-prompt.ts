/*
 * Asks for a path in a window with a text field, again and again until the path fits the question.
 * Each round shows the last entry in its absolute form, so the user can correct it rather than
 * start over. `#isAccepted` looks at the file system and explains a refusal in a message box
 * before the next round. Nothing is created or replaced here; the caller gets one path, or none
 * after a dismissal.
 */
import { stat } from "node:fs/promises";
import { dirname, isAbsolute, join, normalize } from "node:path";
import type { FileQuestion } from "./file-question.ts";
import type { MessageBoxes } from "./message-boxes.ts";
import { escapeHtml, questionPage } from "./question-page.ts";
import type { QuestionWindows } from "./question-windows.ts";

const SCRIPT = `
addEventListener("DOMContentLoaded", () => {
  const input = document.querySelector("input");
  document.querySelector("form").addEventListener("submit", (event) => {
    event.preventDefault();
    answer(input.value);
  });
  document.querySelector("button[type=button]").addEventListener("click", () => answer());
  addEventListener("keydown", (event) => event.key === "Escape" && !event.isComposing && answer());
  input.focus();
  input.select();
});
`;

/** Lets the user type a folder or a new file's place, where no program shows dialogs for it. */
export class PathPrompt {
  readonly #questions: QuestionWindows;
  readonly #messageBoxes: MessageBoxes;
  readonly #home: string;

  constructor(questions: QuestionWindows, messageBoxes: MessageBoxes, home: string) {
    this.#questions = questions;
    this.#messageBoxes = messageBoxes;
    this.#home = home;
  }

  async ask(question: FileQuestion): Promise<string[]> {
    // A bare name lands in the home folder, and without a default path the home folder itself is
    // shown.
    let shown = this.#toAbsolute(question.defaultPath ?? "");
    for (;;) {
      const page = promptPage(question, shown);
      const typed = await this.#questions.ask({ title: question.title, page, script: SCRIPT });
      // Cancel and Escape answer without a value. An emptied field is still a string and stands
      // for the home folder.
      if (typeof typed !== "string") return [];
      shown = this.#toAbsolute(typed.trim());
      if (await this.#isAccepted(question, shown)) return [shown];
    }
  }

  #toAbsolute(path: string): string {
    // With the home "/home/me", "~/a/../b" gives "/home/me/b". The tilde counts only alone or
    // before a slash, so "~x" stays a plain name in the home folder.
    return isAbsolute(path) ? normalize(path) : join(this.#home, path.replace(/^~(?=$|[\\/])/, ""));
  }

  async #isAccepted({ kind, title }: FileQuestion, path: string): Promise<boolean> {
    const found = await kindOf(path);
    if (kind === "folder" && found === "folder") return true;
    // The parent has to be there already, since no folder is made for the file.
    if (kind === "save" && found === undefined && (await kindOf(dirname(path))) === "folder") return true;
    if (kind === "save" && found === "file") {
      const message = `"${path}" exists already. Replace it?`;
      const buttons = ["Replace", "Cancel"];
      // Replacing takes a press of the first button. "Cancel" has the focus and is also what
      // Escape gives, by its label, so neither Enter nor Escape replaces a file by accident.
      return (
        (await this.#messageBoxes.show({ type: "warning", title, message, buttons, defaultId: 1 })) === 0
      );
    }
    // Left over are, for saving, an existing folder or a path without a parent folder, and for
    // folders, a file or nothing at all.
    const message = kind === "save" ? `"${path}" is no place for a file.` : `There is no folder "${path}".`;
    await this.#messageBoxes.show({ type: "error", title, message });
    return false;
  }
}

async function kindOf(path: string): Promise<"folder" | "file" | undefined> {
  try {
    // `stat` follows links, so a link to a folder is a folder; whatever else exists counts as a
    // file.
    return (await stat(path)).isDirectory() ? "folder" : "file";
  } catch {
    return undefined;
  }
}

function promptPage({ kind, title, message, buttonLabel }: FileQuestion, path: string): string {
  const label = buttonLabel || (kind === "save" ? "Save" : "Select");
  // The script finds Cancel by its `type="button"`, which also keeps it from submitting the form.
  // The other button submits by default, so Enter in the field works like pressing it.
  return questionPage(
    title,
    `<main><form>
<div class="text"><div>
<h1>${escapeHtml(message ?? title)}</h1>
<input name="path" aria-label="Path" spellcheck="false" autocomplete="off" value="${escapeHtml(path)}">
</div></div>
<footer><button type="button">Cancel</button><button autofocus>${escapeHtml(label)}</button></footer>
</form></main>`,
  );
}
