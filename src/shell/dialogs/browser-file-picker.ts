/*
 * Asks for files with a file input in a small window of the browser itself. `pick` loads a data:
 * page with that input, waits for the window's focus and then has a script click the input, whose
 * File objects end as paths. Closing the window counts as choosing nothing, and the window is
 * destroyed however the choice ends.
 */
import { setTimeout as sleep } from "node:timers/promises";
import type { BrowserProcess } from "../browser/browser-process.ts";
import { pathsOfFiles } from "../browser/paths-of-files.ts";
import type { BrowserWindows } from "../windows/browser-windows.ts";
import type { FileQuestion } from "./file-question.ts";
import { escapeHtml, questionPage } from "./question-page.ts";

const FOCUS_PATIENCE_MS = 2_000;

// Chosen files come as an array, which a cancelled choice leaves empty.
const OPEN_PICKER = `new Promise((resolve) => {
  const input = document.querySelector("input");
  for (const event of ["change", "cancel"]) input.addEventListener(event, () => resolve([...input.files]));
  input.click();
})`;

/** Opens files through the browser's own picker, where the system has no program for it. */
export class BrowserFilePicker {
  readonly #process: BrowserProcess;
  readonly #windows: BrowserWindows;

  constructor(process: BrowserProcess, windows: BrowserWindows) {
    this.#process = process;
    this.#windows = windows;
  }

  async pick(question: FileQuestion): Promise<string[]> {
    const window = await this.#windows.create({
      title: question.title,
      width: 460,
      height: 140,
      center: true,
      listed: false,
    });
    // Both listeners are in place before the page loads, so a close or a focus during loading
    // isn't missed.
    const closed = new Promise<string[]>((resolve) => window.on("closed", () => resolve([])));
    const focused = new Promise<void>((resolve) => window.on("focus", resolve));
    try {
      await window.page.load(`data:text/html;charset=utf-8,${encodeURIComponent(pickerPage(question))}`);
      // The browser opens no picker over a window that isn't there yet.
      await Promise.race([focused, sleep(FOCUS_PATIENCE_MS)]);
      // The evaluation has no time limit, so a closed window needs an answer of its own: an empty
      // list, like a cancelled choice.
      return await Promise.race([closed, this.#choose(window.page.frameId)]);
    } finally {
      window.destroy();
    }
  }

  async #choose(targetId: string): Promise<string[]> {
    const { session: browser } = this.#process;
    const { sessionId } = await browser.send("Target.attachToTarget", { targetId, flatten: true });
    const page = browser.connection()!.session(sessionId)!;
    // A page may open a file picker only on a user's gesture, hence `userGesture`. The array comes
    // back as a reference, not by value, because File objects can't be written as JSON.
    const { result } = await page.send(
      "Runtime.evaluate",
      { expression: OPEN_PICKER, awaitPromise: true, userGesture: true },
      // The user takes any time.
      { timeout: 0 },
    );
    return pathsOfFiles(page, result.objectId!);
  }
}

function pickerPage({ title, message, allowsMany, filters }: FileQuestion): string {
  const extensions = filters.flatMap((filter) => filter.extensions);
  // "png" and "jpg" give ".png,.jpg", while a "*" in one filter drops the whole list.
  const accept = extensions.includes("*") ? "" : extensions.map((extension) => `.${extension}`).join();
  return questionPage(
    title,
    `<main><div class="text"><div>
<h1>${escapeHtml(message ?? title)}</h1>
<input type="file" accept="${escapeHtml(accept)}"${allowsMany ? " multiple" : ""}>
</div></div></main>`,
  );
}
