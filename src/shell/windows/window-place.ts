/*
 * Keeps a local copy of a window's bounds and state, which the getters answer from. Commands
 * change the copy first and then queue an update for the browser, where one runs after another.
 * Changes made on the screen arrive as events that only start a timer; when it runs out, the
 * window is read and the copy corrected. Until the window is shown, changes of state stay in the
 * copy and events are ignored.
 */
import type { NamedLogger } from "../../main/core/logging/named-logger.ts";
import type { Bounds } from "../api/window.ts";
import type {
  ChromeRectangle,
  ChromeWindow,
  ChromeWindowState,
  ChromeWindowUpdate,
} from "../browser/chrome-api.ts";
import type { HelperExtension } from "../browser/helper-extension.ts";
import { readDisplays } from "../services/displays.ts";
import { placeOnScreen } from "./place-on-screen.ts";

/** Window managers send false positions while a window is on its way. */
const SETTLES_WITHIN_MS = 200;

export interface WindowPlaceOptions {
  readonly helper: HelperExtension;
  /** The browser's own id of the window. */
  readonly browserWindowId: number;
  readonly bounds: Bounds;
  readonly logger: NamedLogger;
  /**
   * Called once the copy has changed, so the getters already give the new bounds. One change can
   * bring both calls.
   */
  readonly onChange: (change: "move" | "resize") => void;
}

/** Bounds and state of one window, known without asking the browser. */
export class WindowPlace {
  readonly #options: WindowPlaceOptions;
  readonly #stopListening: () => void;
  #bounds: Bounds;
  #normalBounds: Bounds;
  #state: ChromeWindowState = "normal";
  /** What a minimised or full-screen window returns to. */
  #baseState: "normal" | "maximized" = "normal";
  #isShown = false;
  #isGone = false;
  #timer: NodeJS.Timeout | undefined;
  /**
   * The end of the queue. It never rejects, since failures are caught as each update is added.
   */
  #lastUpdate: Promise<void> = Promise.resolve();

  constructor(options: WindowPlaceOptions) {
    this.#options = options;
    this.#bounds = options.bounds;
    this.#normalBounds = options.bounds;
    this.#stopListening = options.helper.on("windows.onBoundsChanged", ({ id }) => {
      if (id === options.browserWindowId && this.#isShown) this.#readSoon();
    });
  }

  get bounds(): Bounds {
    return this.#bounds;
  }

  /** The last ones that it had while neither maximised nor in full screen. */
  get normalBounds(): Bounds {
    return this.#normalBounds;
  }

  /** Also while it is minimised or in full screen, if that is what it returns to. */
  get isMaximized(): boolean {
    return this.#baseState === "maximized";
  }

  get state(): ChromeWindowState {
    return this.#state;
  }

  get isShown(): boolean {
    return this.#isShown;
  }

  /** Resolves when the browser has been told. */
  show(): Promise<void> {
    this.#isShown = true;
    // Sends the state chosen while the window was hidden, which the browser hasn't heard of yet.
    this.#update({ state: this.#state, focused: true });
    return this.#lastUpdate;
  }

  focus(): void {
    if (this.#state === "minimized") this.restore();
    else if (this.#isShown) this.#update({ focused: true });
  }

  restore(): void {
    if (this.#state === "minimized") this.#changeState(this.#baseState);
  }

  maximize(): void {
    this.#baseState = "maximized";
    this.#changeState("maximized");
  }

  setFullScreen(on: boolean): void {
    // Does nothing if the window is already as asked. Leaving full screen goes to the base state,
    // so a window that was maximised before is maximised again.
    if (on !== (this.#state === "fullscreen")) this.#changeState(on ? "fullscreen" : this.#baseState);
  }

  move(bounds: Bounds): void {
    // The window manager moves no maximised window.
    if (this.#isShown && this.#state !== "normal") this.#update({ state: "normal" });
    this.#baseState = "normal";
    // Has to come before the bounds change, which counts bounds as normal ones only in this state.
    this.#state = "normal";
    // The wished bounds hold at once, and the queued step replaces them with ones that fit. A
    // window 400 wide sent to x 5000, with the nearest display ending at 3520, is noted at 5000
    // first and at 3120 afterwards.
    this.#changeBounds(bounds);
    this.#enqueue(async () => {
      const place = placeOnScreen(bounds, await readDisplays(this.#options.helper));
      this.#changeBounds(place);
      await this.#apply(toRectangle(place));
    });
  }

  /** Waits until bounds and state are those on the screen. */
  async settle(): Promise<void> {
    // A pending timer means that a change hasn't been read yet, so it is read now without waiting
    // out the delay.
    if (this.#timer) await this.#read();
  }

  stop(): void {
    // Updates still in the queue run on, but their failures are no longer logged.
    this.#isGone = true;
    this.#stopListening();
    clearTimeout(this.#timer);
  }

  #changeState(state: ChromeWindowState): void {
    this.#state = state;
    if (this.#isShown) this.#update({ state });
  }

  #update(changes: ChromeWindowUpdate): void {
    this.#enqueue(() => this.#apply(changes));
  }

  async #apply(changes: ChromeWindowUpdate): Promise<void> {
    const { helper, browserWindowId } = this.#options;
    await helper.call((chrome, id, wished) => chrome.windows.update(id, wished), browserWindowId, changes);
  }

  #enqueue(update: () => Promise<void>): void {
    // Catching here lets later updates run after one has failed.
    this.#lastUpdate = this.#lastUpdate.then(update).catch((error) => {
      if (!this.#isGone) this.#options.logger.warn("A window could not be placed", { error });
    });
  }

  #readSoon(): void {
    // Each event starts the delay afresh: with events at 0 and 150 ms, the read comes at 350 ms.
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void this.#read(), SETTLES_WITHIN_MS);
  }

  async #read(): Promise<void> {
    const { helper, browserWindowId, logger } = this.#options;
    // The timer may still be running when settle calls this, and would bring a second read.
    clearTimeout(this.#timer);
    this.#timer = undefined;
    try {
      this.#take(await helper.call((chrome, id) => chrome.windows.get(id), browserWindowId));
    } catch (error) {
      logger.debug("A window was gone before its place could be read", { error });
    }
  }

  #take(window: ChromeWindow): void {
    this.#state = window.state;
    // Bounds and base state stay as they were, so the window can return to them.
    if (window.state === "minimized") return;
    if (window.state !== "fullscreen") this.#baseState = window.state;
    const { left: x, top: y, width, height } = window;
    this.#changeBounds({ x, y, width, height });
  }

  #changeBounds(bounds: Bounds): void {
    const earlier = this.#bounds;
    this.#bounds = bounds;
    // A maximised or full-screen window leaves these alone, so they keep the size from before.
    if (this.#state === "normal") this.#normalBounds = bounds;
    if (earlier.x !== bounds.x || earlier.y !== bounds.y) this.#options.onChange("move");
    if (earlier.width !== bounds.width || earlier.height !== bounds.height) this.#options.onChange("resize");
  }
}

export function toRectangle({ x, y, width, height }: Bounds): ChromeRectangle {
  return { left: x, top: y, width, height };
}
