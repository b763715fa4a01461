import type { CDPSession } from "puppeteer-core";
import { PAGE_ORIGIN } from "../../../shared/page-address.ts";
import type { BrowserProcess } from "../browser/browser-process.ts";
import { evaluate } from "../browser/evaluate.ts";
import type { HelperExtension } from "../browser/helper-extension.ts";

/** An empty page of our origin without a window. It opens at first use. */
export class HiddenPage {
  readonly #process: BrowserProcess;
  readonly #helper: HelperExtension;
  #page: Promise<CDPSession> | undefined;

  constructor(process: BrowserProcess, helper: HelperExtension) {
    this.#process = process;
    this.#helper = helper;
  }

  /** Runs a function in the page. It sees only its arguments, which travel as JSON, as does its result. */
  async run<Args extends unknown[], Result>(
    work: (...args: Args) => Result | Promise<Result>,
    ...args: Args
  ): Promise<Result> {
    this.#page ??= this.#open();
    const page = await this.#page.catch((error) => {
      this.#page = undefined;
      throw error;
    });
    return evaluate(page, `(${work})(...${JSON.stringify(args)})`) as Promise<Result>;
  }

  async #open(): Promise<CDPSession> {
    // Before the first window, the browser makes hidden pages only while the helper runs.
    await this.#helper.call(() => {});
    // A hidden page lives as long as the session that made it.
    const owner = await this.#process.browser.target().createCDPSession();
    const { defaultBrowserContextId } = await owner.send("Target.getBrowserContexts");
    const { targetId } = await owner.send("Target.createTarget", {
      url: "about:blank",
      browserContextId: defaultBrowserContextId,
      hidden: true,
      background: true,
    });
    const { sessionId } = await owner.send("Target.attachToTarget", { targetId, flatten: true });
    const page = owner.connection()!.session(sessionId)!;
    page.once("Inspector.targetCrashed", () => {
      this.#page = undefined;
      owner.detach().catch(() => {});
    });
    await page.send("Page.navigate", { url: PAGE_ORIGIN });
    // Without focus the page may not touch the clipboard.
    await page.send("Emulation.setFocusEmulationEnabled", { enabled: true });
    return page;
  }
}
