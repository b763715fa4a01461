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
  "notifications.onClicked": true,
  "notifications.onClosed": true,
};

type HelperWork<Args extends unknown[], Result> = (
  chrome: ChromeApi,
  ...args: Args
) => Result | Promise<Result>;
type Listener = (...args: unknown[]) => void;

/** Reaches what only the browser's extensions may do: place windows, zoom, ask for displays and more. */
export class HelperExtension {
  readonly #process: BrowserProcess;
  readonly #listeners = new Map<string, Set<Listener>>();
  #worker: Promise<CDPSession>;

  private constructor(process: BrowserProcess) {
    this.#process = process;
    this.#worker = this.#startWorker();
  }

  /** Rejects with a `BrowserStartError` when the browser's policies forbid the helper. */
  static async install(process: BrowserProcess): Promise<HelperExtension> {
    const helper = new HelperExtension(process);
    await helper.#worker;
    return helper;
  }

  /**
   * Runs a function in the helper and answers its result. The function sees only its arguments, which travel
   * as JSON: `helper.call((chrome, id) => chrome.windows.get(id), windowId)`.
   */
  async call<Args extends unknown[], Result>(work: HelperWork<Args, Result>, ...args: Args): Promise<Result> {
    return evaluate(await this.#worker, work, args);
  }

  on<Name extends keyof ChromeEvents>(
    name: Name,
    listener: (...args: ChromeEvents[Name]) => void,
  ): () => void {
    const listeners = this.#listeners.get(name) ?? new Set();
    this.#listeners.set(name, listeners.add(listener as Listener));
    return () => listeners.delete(listener as Listener);
  }

  async #startWorker(): Promise<CDPSession> {
    const { browser, session } = this.#process;
    const earlierTargets = new Set(browser.targets());
    const { id } = await session.send("Extensions.loadUnpacked", { path: FOLDER }).catch(refuse);
    const target = await browser.waitForTarget(
      (each) => each.url().startsWith(`chrome-extension://${id}/`) && !earlierTargets.has(each),
    );
    const worker = (await target.worker())!.client;
    worker.once("Inspector.targetCrashed", () => this.#replace(worker));
    worker.on("Runtime.bindingCalled", ({ name, payload }) => {
      if (name === BINDING) this.#deliver(JSON.parse(payload));
    });
    await worker.send("Runtime.enable");
    await worker.send("Runtime.addBinding", { name: BINDING });
    await evaluate(worker, reportEvents, [BINDING, Object.keys(EVENT_NAMES)]);
    return worker;
  }

  // When memory runs out, the system ends the helper before our pages.
  #replace(crashed: CDPSession): void {
    this.#worker = this.#startWorker();
    this.#worker.catch(() => {});
    // Rejects the calls that the crash left without an answer.
    crashed.detach().catch(() => {});
  }

  #deliver([name, args]: [string, unknown[]]): void {
    for (const listener of [...(this.#listeners.get(name) ?? [])]) listener(...args);
  }
}

async function evaluate<Args extends unknown[], Result>(
  worker: CDPSession,
  work: HelperWork<Args, Result>,
  args: Args,
): Promise<Result> {
  const { result, exceptionDetails } = await worker.send("Runtime.evaluate", {
    expression: `(${work})(chrome, ...${JSON.stringify(args)})`,
    awaitPromise: true,
    returnByValue: true,
  });
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  return result.value;
}

/** Runs in the helper. */
function reportEvents(chrome: ChromeApi, binding: string, names: string[]): void {
  const report = (globalThis as unknown as Record<string, (text: string) => void>)[binding]!;
  for (const name of names) {
    // biome-ignore lint/suspicious/noExplicitAny: a walk along the name, as in "system.display.onDisplayChanged".
    const event = name.split(".").reduce((owner: any, key) => owner[key], chrome);
    event.addListener((...args: unknown[]) => report(JSON.stringify([name, args])));
  }
}

function refuse(cause: unknown): never {
  throw new BrowserStartError(
    "browser-helper-refused",
    "The browser refused the small extension that Kestrune needs to place its windows. " +
      "A policy of your organisation may forbid extensions: " +
      "install another Chromium-based browser and name it in KESTRUNE_BROWSER.",
    cause,
  );
}
