import { setTimeout as sleep } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import type { CDPSession, Target } from "puppeteer-core";
import type { NamedLogger } from "../../main/core/logging/named-logger.ts";
import type { Subscribe } from "../api/notice.ts";
import { NoticeHub } from "../notices/notice-hub.ts";
import { type BrowserProcess, START_TIMEOUT_MS } from "./browser-process.ts";
import { BrowserStartError } from "./browser-start-error.ts";
import type { ChromeApi, ChromeEvents } from "./chrome-api.ts";
import { evaluate } from "./evaluate.ts";

const FOLDER = fileURLToPath(new URL("./helper", import.meta.url));
const BINDING = "reportToKestrune";
const EQUIPPED_WITHIN_MS = 10;
const REPLACED_WITHIN_MS = 2_000;

const EVENT_NAMES: Record<keyof ChromeEvents, true> = {
  "windows.onBoundsChanged": true,
  "windows.onCreated": true,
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

/** Reaches what only the browser's extensions may do: place windows, zoom, ask for displays and more. */
export class HelperExtension {
  readonly #process: BrowserProcess;
  readonly #events: NoticeHub<ChromeEvents>;
  #worker: Promise<CDPSession>;

  private constructor(process: BrowserProcess, logger: NamedLogger | undefined) {
    this.#process = process;
    this.#events = new NoticeHub(logger);
    this.#worker = this.#startWorker();
  }

  /** Rejects with a `BrowserStartError` when the browser's policies forbid the helper. */
  static async install(process: BrowserProcess, logger?: NamedLogger): Promise<HelperExtension> {
    const helper = new HelperExtension(process, logger);
    await helper.#worker;
    return helper;
  }

  /**
   * Runs a function in the helper and answers its result. The function sees only its arguments, which travel
   * as JSON: `helper.call((chrome, id) => chrome.windows.get(id), windowId)`.
   */
  async call<Args extends unknown[], Result>(work: HelperWork<Args, Result>, ...args: Args): Promise<Result> {
    return callIn(await this.#worker, work, args);
  }

  get on(): Subscribe<ChromeEvents> {
    return this.#events.on;
  }

  async #startWorker(timeIsUp = AbortSignal.timeout(START_TIMEOUT_MS)): Promise<CDPSession> {
    const { browser, session } = this.#process;
    const passed = new Set(browser.targets());
    const { id } = await session.send("Extensions.loadUnpacked", { path: FOLDER }).catch(refuse);
    const isNew = (target: Target) =>
      target.url().startsWith(`chrome-extension://${id}/`) && !passed.has(target);
    const find = (timeout: number) => browser.waitForTarget(isNew, { timeout, signal: timeIsUp });
    let target: Target | undefined = await find(0);
    while (target) {
      const worker = await this.#equip(target);
      if (worker) return worker;
      passed.add(target);
      target = await find(REPLACED_WITHIN_MS).catch(() => undefined);
    }
    // The browser has ended the helper, and brings no other by itself.
    timeIsUp.throwIfAborted();
    return this.#startWorker(timeIsUp);
  }

  /** Gives nothing when the browser has meanwhile replaced this worker by another, as it may after a kill. */
  async #equip(target: Target): Promise<CDPSession | undefined> {
    let worker: CDPSession | undefined;
    try {
      worker = (await target.worker())!.client;
      await this.#subscribe(worker);
      return worker;
    } catch (error) {
      if (!this.#process.browser.connected || worker?.detached === false) throw error;
      return undefined;
    }
  }

  async #subscribe(worker: CDPSession): Promise<void> {
    let isReporting: unknown = false;
    // When memory runs out, the system ends the helper before our pages, and leaves our calls without an answer.
    worker.once("Inspector.targetCrashed", () => void worker.detach().catch(() => {}));
    const connection = worker.connection()!;
    const replaceOnEnd = (session: CDPSession) => {
      if (session !== worker) return;
      connection.off("sessiondetached", replaceOnEnd);
      if (isReporting) this.#replace();
    };
    connection.on("sessiondetached", replaceOnEnd);
    worker.on("Runtime.bindingCalled", (report) => {
      if (report.name !== BINDING) return;
      const [name, detail] = JSON.parse(report.payload);
      this.#events.emit(name, detail);
    });
    const names = JSON.stringify(Object.keys(EVENT_NAMES));
    const report = `"chrome" in globalThis && (${reportEvents})(chrome, "${BINDING}", ${names})`;
    // The browser takes them in this order: while the rest of the application loads, each answer is long in coming.
    [, , isReporting] = await Promise.all([
      worker.send("Runtime.enable"),
      worker.send("Runtime.addBinding", { name: BINDING }),
      evaluate(worker, report),
    ]);
    // On a busy machine we may reach the worker before the browser has given it its interfaces.
    while (!isReporting) {
      await sleep(EQUIPPED_WITHIN_MS);
      isReporting = await evaluate(worker, report);
    }
  }

  #replace(): void {
    this.#worker = this.#startWorker();
    this.#worker.catch(() => {});
  }
}

function callIn<Args extends unknown[], Result>(
  worker: CDPSession,
  work: HelperWork<Args, Result>,
  args: Args,
): Promise<Result> {
  return evaluate(worker, `(${work})(chrome, ...${JSON.stringify(args)})`) as Promise<Result>;
}

/** Runs in the helper. */
function reportEvents(chrome: ChromeApi, binding: string, names: string[]): true {
  const report = (globalThis as unknown as Record<string, (text: string) => void>)[binding]!;
  for (const name of names) {
    // biome-ignore lint/suspicious/noExplicitAny: a walk along the name, as in "system.display.onDisplayChanged".
    const event = name.split(".").reduce((owner: any, key) => owner[key], chrome);
    event.addListener((detail: unknown) => report(JSON.stringify([name, detail])));
  }
  return true;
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
