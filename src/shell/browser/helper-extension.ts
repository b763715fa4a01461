import { fileURLToPath } from "node:url";
import type { CDPSession } from "puppeteer-core";
import type { BrowserProcess } from "./browser-process.ts";
import { BrowserStartError } from "./browser-start-error.ts";
import type { ChromeApi, ChromeEvents } from "./chrome-api.ts";

const FOLDER = fileURLToPath(new URL("./helper", import.meta.url));
const BINDING = "reportToKestrune";

const EVENT_NAMES: Record<keyof ChromeEvents, true> = {
  "windows.onBoundsChanged": true,
  "windows.onCreated": true,
  "windows.onRemoved": true,
  "windows.onFocusChanged": true,
  "tabs.onZoomChange": true,
  "system.display.onDisplayChanged": true,
  "idle.onStateChanged": true,
  "notifications.onClicked": true,
  "notifications.onClosed": true,
};

type Listener = (...args: unknown[]) => void;

/** Reaches what only the browser's extensions may do: place windows, zoom, ask for displays and more. */
export class HelperExtension {
  readonly #worker: CDPSession;
  readonly #listeners = new Map<string, Set<Listener>>();

  private constructor(worker: CDPSession) {
    this.#worker = worker;
    worker.on("Runtime.bindingCalled", ({ name, payload }) => {
      if (name === BINDING) this.#deliver(JSON.parse(payload));
    });
  }

  /** Rejects with a `BrowserStartError` when the browser's policies forbid the helper. */
  static async install({ browser, session }: BrowserProcess): Promise<HelperExtension> {
    const { id } = await session.send("Extensions.loadUnpacked", { path: FOLDER }).catch((error) => {
      throw new BrowserStartError(
        "browser-helper-refused",
        "The browser refused the small extension that Kestrune needs to place its windows. " +
          "A policy of your organisation may forbid extensions: " +
          "install another Chromium-based browser and name it in KESTRUNE_BROWSER.",
        error,
      );
    });
    const target = await browser.waitForTarget(
      (each) => each.type() === "service_worker" && each.url().startsWith(`chrome-extension://${id}/`),
    );
    const worker = await target.worker();
    if (!worker) throw new Error("The browser's helper has no worker.");
    const helper = new HelperExtension(worker.client);
    await helper.#subscribe();
    return helper;
  }

  /**
   * Runs a function in the helper and answers its result. The function sees only its arguments, which travel
   * as JSON: `helper.call((chrome, id) => chrome.windows.get(id), windowId)`.
   */
  async call<Args extends unknown[], Result>(
    work: (chrome: ChromeApi, ...args: Args) => Result | Promise<Result>,
    ...args: Args
  ): Promise<Result> {
    const { result, exceptionDetails } = await this.#worker.send("Runtime.evaluate", {
      expression: `(${work})(chrome, ...${JSON.stringify(args)})`,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails) {
      throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    }
    return result.value;
  }

  on<Name extends keyof ChromeEvents>(
    name: Name,
    listener: (...args: ChromeEvents[Name]) => void,
  ): () => void {
    const listeners = this.#listeners.get(name) ?? new Set();
    this.#listeners.set(name, listeners.add(listener as Listener));
    return () => listeners.delete(listener as Listener);
  }

  async #subscribe(): Promise<void> {
    await this.#worker.send("Runtime.enable");
    await this.#worker.send("Runtime.addBinding", { name: BINDING });
    await this.call(
      (chrome, binding, names) => {
        const report = (globalThis as unknown as Record<string, (text: string) => void>)[binding]!;
        for (const name of names) {
          // biome-ignore lint/suspicious/noExplicitAny: a walk along the name, as in "system.display.onDisplayChanged".
          const event = name.split(".").reduce((owner: any, key) => owner[key], chrome);
          event.addListener((...args: unknown[]) => report(JSON.stringify([name, args])));
        }
      },
      BINDING,
      Object.keys(EVENT_NAMES),
    );
  }

  #deliver([name, args]: [string, unknown[]]): void {
    for (const listener of [...(this.#listeners.get(name) ?? [])]) listener(...args);
  }
}
