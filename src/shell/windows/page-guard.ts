import { randomBytes } from "node:crypto";
import type { CDPSession } from "puppeteer-core";
import type { NamedLogger } from "../../main/core/logging/named-logger.ts";
import { type GuardReport, guardScript } from "./guard-script.ts";

const WORLD = "kestrune-guard";

/** Keeps the browser's own habits out of a page and all its frames, and tells what the user does there. */
export class PageGuard {
  readonly #binding = `guard_${randomBytes(8).toString("hex")}`;
  readonly #listener: (report: GuardReport) => void;
  readonly #logger: NamedLogger;

  constructor(listener: (report: GuardReport) => void, logger: NamedLogger) {
    this.#listener = listener;
    this.#logger = logger;
  }

  async install(session: CDPSession): Promise<void> {
    session.on("Runtime.bindingCalled", ({ name, payload }) => {
      if (name === this.#binding) this.#listener(JSON.parse(payload));
    });
    // Imported documents may not reach the user's programs by merely being shown.
    session.on("Page.windowOpen", ({ url, windowName, windowFeatures, userGesture }) => {
      if (!userGesture) return;
      const features = windowFeatures.join();
      this.#listener({ kind: "open-request", url, frameName: windowName, features });
    });
    // Frames of other sites run in processes of their own.
    session.on("sessionattached", (frame) => void this.#installInFrame(frame));
    await Promise.all([
      session.send("Runtime.addBinding", { name: this.#binding, executionContextName: WORLD }),
      session.send("Page.addScriptToEvaluateOnNewDocument", {
        source: guardScript(this.#binding),
        worldName: WORLD,
      }),
      session.send("Target.setAutoAttach", {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: "iframe" }],
      }),
    ]);
  }

  async #installInFrame(session: CDPSession): Promise<void> {
    try {
      await Promise.all([
        session.send("Page.enable"),
        session.send("Runtime.enable"),
        this.install(session),
        session.send("Runtime.runIfWaitingForDebugger"),
      ]);
    } catch (error) {
      this.#logger.debug("A frame was gone before it could be guarded", { error });
    }
  }
}
