/*
 * Opens windows under names, keeps track of them while they are open and remembers how they
 * looked. A request for a named window leads to one shared creation, which builds a hidden window,
 * registers it with its listeners and then loads its page; the first paint restores zoom and state
 * and shows it. From then on moves, resizes, zooming and closing copy its state into the store's
 * memory, and persistAllWindowStates writes that to the file. initialize has to run before the two
 * window channels answer.
 */
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { WindowIpcChannel } from "../../../shared/channels/window.ts";
import type { Display } from "../../shell/api/shell.ts";
import type { Bounds, ShellWindow } from "../../shell/api/window.ts";
import { DIContainer, Injectable } from "../core/container/di-container.ts";
import { ServiceTokens } from "../core/container/service-tokens.ts";
import type { CentralEventBus } from "../core/event-bus/central-event-bus.ts";
import type { WindowLookup } from "../core/event-bus/window-lookup.ts";
import type { EventManager } from "../core/events/event-manager.ts";
import { OTelLoggerFactory } from "../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../core/platform/platform-shell.ts";
import { buildLocalFileUrl } from "../filesystem/paths/local-file-url.ts";
import { SubSystemBaseClass } from "../interfaces/SubSystem/base/subsystem-base-class.ts";
import { DeepLinkUrlHelper } from "./links/deep-link-url-helper.ts";
import { PRODUCT_SCHEME } from "./links/product-scheme.ts";
import { WindowBoundsCalculator, type WindowBoundsConstraints } from "./window-bounds-calculator.ts";
import { type WindowStateRecord, windowChannelConfig } from "./window-channel-config.ts";
import { MAIN_WINDOW_NAME, MAIN_WINDOW_OPTIONS, type WindowCreateOptions } from "./window-create-options.ts";
import type { WindowState } from "./window-state.ts";
import { WindowStateStore } from "./window-state-store.ts";

declare global {
  /** The main window while it is open. */
  var mainWindowGlobal: ShellWindow | undefined;
}

export type WindowBuiltListener = (name: string, window: ShellWindow) => void;

const MAIN_RENDERER = "main_window";

/** Where each renderer's development server tells its address: in the environment or in a global value. */
export const DEV_SERVER_VARIABLES: Readonly<Record<string, string>> = {
  [MAIN_RENDERER]: "MAIN_WINDOW_DEV_SERVER_URL",
};

/**
 * A name that is missing here gets no minimum size and 80 percent of the work area.
 */
const WINDOW_SIZES: Readonly<Record<string, WindowBoundsConstraints>> = {
  [MAIN_WINDOW_NAME]: { minWidth: 800, minHeight: 600, defaultScalePercent: 80 },
};

const ZOOM_RANGE = { lowest: 0.25, highest: 5 };

/** Owns the application's windows: each under its name, where the user left it. */
export class WindowManager extends SubSystemBaseClass<typeof windowChannelConfig> implements WindowLookup {
  static #instance: WindowManager | undefined;

  readonly deepLinks = new DeepLinkUrlHelper();
  protected override readonly logger = OTelLoggerFactory.getLogger("kestrune.window");
  readonly #eventManager: EventManager;
  /**
   * In the order of opening, which the fallbacks for the focused window rely on. An entry lasts
   * from the building of the window to its closed event.
   */
  readonly #windows = new Map<string, ShellWindow>();
  /**
   * A name stays here until the first page load has settled, so for a while it is in both maps.
   */
  readonly #pendingCreations = new Map<string, Promise<ShellWindow>>();
  readonly #builtListeners = new Set<WindowBuiltListener>();
  readonly #states!: WindowStateStore;
  #focusedWindowId: string | undefined;
  #lastChildOpenedAt = 0;

  constructor(eventManager: EventManager, eventBus: CentralEventBus) {
    // A repeated construction still runs up to the check below, but its object is dropped and the
    // first one keeps its own event manager.
    super(eventBus, { subsystemName: "window-manager", channelConfig: windowChannelConfig });
    this.#eventManager = eventManager;
    // biome-ignore lint/correctness/noConstructorReturn: whoever constructs it again must reach the same windows.
    if (WindowManager.#instance) return WindowManager.#instance;
    WindowManager.#instance = this;
    this.#states = new WindowStateStore();
  }

  static getInstance(): WindowManager {
    return WindowManager.#instance ?? DIContainer.getInstance().resolve(ServiceTokens.WindowManager);
  }

  override async initialize(): Promise<void> {
    await super.initialize();
    this.onIpcEvent(WindowIpcChannel.GET_MAIN_WINDOW_STATE, ({ windowId }) => {
      const window = this.#windows.get(windowId);
      if (!window) throw new Error(`Window not found: ${windowId}`);
      return describe(windowId, window);
    });
    this.onIpcEvent(WindowIpcChannel.GET_ALL_WINDOWS, () => ({
      windows: [...this.#windows].map(([name, window]) => describe(name, window)),
      activeWindowId: this.#focusedWindowId,
    }));
  }

  /** Resolves when the page has loaded or failed to. */
  async createWindow(name: string, options: WindowCreateOptions = {}): Promise<ShellWindow> {
    // A window that is registered but still loading is found here too, so this call can return
    // before its page is ready; getOrCreateWindow waits instead.
    const existing = this.#windows.get(name);
    if (existing) {
      const message = "Window already exists, returning existing window instead of creating duplicate";
      this.logger.warn(message, { name, windowId: existing.id, stack: new Error().stack });
      existing.focus();
      return existing;
    }
    // The right side of ?? runs only if nothing is pending. No await comes before it, so two calls
    // in a row can't both start a creation.
    return this.#pendingCreations.get(name) ?? this.#shareCreation(name, this.#openWindow(name, options));
  }

  /** Overlapping calls for one name get the same window, or the same failure. */
  async getOrCreateWindow(name: string, options: WindowCreateOptions = {}): Promise<ShellWindow> {
    // Looked up before the open windows, since a window is registered before its page has loaded
    // and callers are to wait for that.
    const pending = this.#pendingCreations.get(name);
    if (pending) return pending;
    const existing = this.#windows.get(name);
    if (existing) {
      if (existing.isMinimized()) existing.restore();
      existing.focus();
      return existing;
    }
    const defaults = name === MAIN_WINDOW_NAME ? MAIN_WINDOW_OPTIONS : { id: name };
    return this.createWindow(name, { ...defaults, ...options });
  }

  /** Opens any address in a window of its own, which is not attached to the other one. */
  async createChildWindow(_parent: ShellWindow, address: string): Promise<ShellWindow> {
    const url = new URL(address);
    url.searchParams.set("window-type", "child-window");
    const name = this.#newChildName();
    const additionalOptions = { modal: false, alwaysOnTop: true };
    const window = await this.#buildWindow(name, { additionalOptions });
    // Unlike a renderer's page, a failed load rejects here, while the window stays open and
    // registered. The listeners are added in either case, once this first load is over.
    await window.page.load(url.href).finally(() => this.#reportLaterLoads(name, window));
    return window;
  }

  getWindow(name: string): ShellWindow | undefined {
    return this.#windows.get(name);
  }

  /** By the number that the desktop gave the window. */
  getWindowById(id: string): ShellWindow | undefined {
    return [...this.#windows.values()].find((window) => String(window.id) === id);
  }

  getMainWindow(): ShellWindow | undefined {
    return this.#windows.get(MAIN_WINDOW_NAME);
  }

  /** While another program has the focus, the window that had it last; before any had it, the newest one. */
  getFocusedWindow(): ShellWindow | undefined {
    return this.#windows.get(this.#focusedWindowId ?? "") ?? [...this.#windows.values()].at(-1);
  }

  getWindowId(window: ShellWindow): string | undefined {
    return [...this.#windows].find(([, each]) => each === window)?.[0];
  }

  /**
   * The live map, not a copy: it changes as windows open and close.
   */
  getAllWindows(): ReadonlyMap<string, ShellWindow> {
    return this.#windows;
  }

  /** Tells of each window that is built from now on, before its page loads. */
  onWindowBuilt(listener: WindowBuiltListener): () => void {
    this.#builtListeners.add(listener);
    return () => void this.#builtListeners.delete(listener);
  }

  /**
   * Gives the saved bounds just as they were saved; #buildWindow then fits them to the limits and
   * the displays. A state that is marked as a first opening still lends its displayId to the
   * defaults.
   */
  calculateWindowBounds(name: string, state?: WindowState) {
    const { bounds } = state ?? {};
    const isUsable = bounds && bounds.width > 0 && bounds.height > 0;
    if (isUsable && !WindowBoundsCalculator.isFirstTimeOpen(state)) {
      this.logger.debug("Using saved window bounds", { name, bounds });
      return bounds;
    }
    const scalePercent = WINDOW_SIZES[name]?.defaultScalePercent ?? 80;
    const defaults = WindowBoundsCalculator.calculateDefaultBounds(state?.displayId, scalePercent);
    this.logger.info("Calculated default window bounds", {
      name,
      scalePercent,
      bounds: defaults,
      isFirstOpening: state === undefined,
    });
    return defaults;
  }

  /** Notes how the window looks now; the file follows when the application quits. */
  persistWindowState(name: string): void {
    const window = this.#windows.get(name);
    if (!window || window.isDestroyed()) return;
    // One that was never shown hasn't been put back into its remembered state yet.
    if (!window.isVisible() && !window.isMinimized()) return;
    this.#states.saveState(name, readState(window));
    this.logger.debug("Window state persisted", { name });
  }

  persistAllWindowStates(): void {
    // Closed windows are not in the map; what was noted of them up to their close event is still
    // in the store.
    for (const name of this.#windows.keys()) this.persistWindowState(name);
    this.#states.persistStates();
  }

  async waitForDevServerUrl(
    variable: string,
    { timeoutMs = 5_000, intervalMs = 50 } = {},
  ): Promise<string | undefined> {
    const startedAt = Date.now();
    const read = () => process.env[variable] || (globalThis as Record<string, unknown>)[variable];
    // The first reading comes at once. The time is checked only between waits, so the method may
    // overrun timeoutMs by about one interval.
    while (Date.now() - startedAt < timeoutMs) {
      const value = read();
      if (typeof value === "string" && value) {
        // The slash lets a route follow directly: main_window becomes main_window/ and then
        // main_window/#/settings.
        const address = value.endsWith("/") ? value : `${value}/`;
        const elapsedMs = Date.now() - startedAt;
        this.logger.info("Dev server URL is available", { variable, address, elapsedMs });
        return address;
      }
      // The promise version from node:timers/promises, which hides the global setTimeout in this
      // module.
      await setTimeout(intervalMs);
    }
    this.logger.warn("Dev server URL was not available before timeout - will fall back to file:// loading", {
      variable,
      timeoutMs,
      value: read() || "NOT SET",
    });
    return undefined;
  }

  #shareCreation(name: string, creation: Promise<ShellWindow>): Promise<ShellWindow> {
    // finally runs its callback later even for a settled promise, so the entry is set before it
    // can be deleted. A failure is passed on to all who share the promise, and the next call
    // starts afresh.
    const shared = creation.finally(() => this.#pendingCreations.delete(name));
    this.#pendingCreations.set(name, shared);
    return shared;
  }

  async #openWindow(name: string, options: WindowCreateOptions): Promise<ShellWindow> {
    const window = await this.#buildWindow(name, options);
    await this.#loadRenderer(name, window, options);
    this.#reportLaterLoads(name, window);
    return window;
  }

  /** Opens a hidden window that shows itself where it was left, once a page has painted. */
  async #buildWindow(name: string, options: WindowCreateOptions): Promise<ShellWindow> {
    const stack = new Error().stack?.split("\n").slice(0, 5).join("\n");
    this.logger.info("Creating new window", { name, stack });
    try {
      // Read before the window exists and held for the first paint. Saving replaces the stored
      // object, so later changes don't reach this one.
      const state = this.#states.getState(name);
      // Undefined for a name without an entry. The empty object passed below in its place matters:
      // with undefined, enforceConstraints would skip the display check and could leave the window
      // on a display that is gone.
      const limits = WINDOW_SIZES[name];
      // Later entries win: pageSettings can replace the page values above it but not
      // backgroundThrottling, and additionalOptions can replace the title, the bounds and show.
      const window = await getPlatformShell().windows.create({
        title: name,
        ...WindowBoundsCalculator.validateBounds(this.calculateWindowBounds(name, state), limits ?? {}),
        minWidth: limits?.minWidth,
        minHeight: limits?.minHeight,
        show: false,
        // The desktop gives this bridge to the application's own pages only.
        page: {
          bridgeScript: "application",
          platformAccess: false,
          isolated: true,
          sandboxed: true,
          ...options.pageSettings,
          backgroundThrottling: false,
        },
        ...options.additionalOptions,
      });
      // Added before the page starts to load, so the first paint can't be missed.
      window.on("first-paint", () => this.#showRestored(name, window, state));
      this.#register(name, window);
      return window;
    } catch (error) {
      this.logger.error("Failed to create window", { name, error });
      throw error;
    }
  }

  /**
   * Everything is put back before show, so the window appears in its final look. A zoom-changed
   * event that setZoom causes saves nothing, as the window isn't visible yet.
   */
  #showRestored(name: string, window: ShellWindow, state: WindowState | undefined): void {
    const zoomFactor = this.#sanitizeZoomFactor(name, state?.zoomFactor);
    if (zoomFactor === undefined) {
      this.logger.debug("Window keeps the default zoom factor", { name });
    } else {
      window.page.setZoom(zoomFactor);
      this.logger.info("Persisted zoom factor restored", { name, zoomFactor });
    }
    if (state?.isMaximized) window.maximize();
    if (state?.isFullScreen) window.setFullScreen(true);
    window.show();
    this.logger.info("Window shown after renderer ready", { name, bounds: window.getBounds() });
  }

  #sanitizeZoomFactor(name: string, zoomFactor: number | undefined): number | undefined {
    const { lowest, highest } = ZOOM_RANGE;
    // Zoom 1.5 comes back as it is; 0 or NaN fails the comparison and becomes undefined, which
    // leaves the default.
    if (zoomFactor === undefined || (zoomFactor >= lowest && zoomFactor <= highest)) return zoomFactor;
    const validRange = `${lowest}-${highest}`;
    this.logger.warn("Ignoring invalid persisted zoom factor", { name, zoomFactor, validRange });
    return undefined;
  }

  #register(name: string, window: ShellWindow): void {
    // Comes first, so that the built listeners called at the end can already find the window by
    // its name.
    this.#windows.set(name, window);
    if (name === MAIN_WINDOW_NAME) {
      globalThis.mainWindowGlobal = window;
      this.#eventManager.setWindow(window);
    }
    const persist = () => this.persistWindowState(name);
    window.on("move", persist);
    window.on("resize", persist);
    // The last reading has to happen at close, because the closed event takes the name out of the
    // map and persistWindowState would find nothing.
    window.on("close", persist);
    window.page.on("zoom-changed", persist);
    window.on("focus", () => {
      this.#focusedWindowId = name;
    });
    window.on("command", (notice) => {
      const { page } = window;
      const isBack = notice.command === "back";
      // Any command but back is taken as forward. Without a page to go to, the notice is left
      // uncancelled.
      if (!(isBack ? page.canGoBack() : page.canGoForward())) return;
      notice.cancel();
      if (isBack) page.goBack();
      else page.goForward();
    });
    window.on("closed", () => this.#clearWindowReference(name, window));
    for (const listener of this.#builtListeners) listener(name, window);
  }

  #clearWindowReference(name: string, window: ShellWindow): void {
    this.#windows.delete(name);
    // Runs after the deletion, so the closed window can't be chosen again: with main and notes
    // open, closing notes leaves main.
    if (this.#focusedWindowId === name) this.#focusedWindowId = [...this.#windows.keys()].at(-1);
    if (globalThis.mainWindowGlobal === window) globalThis.mainWindowGlobal = undefined;
    this.logger.info("Window closed", { name });
  }

  async #loadRenderer(
    name: string,
    { page }: ShellWindow,
    { rendererName = name === MAIN_WINDOW_NAME ? MAIN_RENDERER : name, initialRoute }: WindowCreateOptions,
  ): Promise<void> {
    try {
      const address = await this.#findRenderer(rendererName);
      await page.load(initialRoute ? `${address}#${initialRoute}` : address);
    } catch (error) {
      // Logged and not thrown, so createWindow still gives back its window when the page fails.
      this.logger.error("Failed to load window URL", { name, rendererName, error });
    }
  }

  async #findRenderer(rendererName: string): Promise<string> {
    const variable = DEV_SERVER_VARIABLES[rendererName];
    // An unset or empty NODE_ENV counts as production.
    const isProduction = (process.env.NODE_ENV || "production") === "production";
    // Waits only outside production and only for a renderer with a variable, so other windows
    // don't lose up to five seconds.
    const devServerUrl = variable && !isProduction && (await this.waitForDevServerUrl(variable));
    if (devServerUrl) {
      this.logger.info("Loading window from dev server", { rendererName, url: devServerUrl });
      return devServerUrl;
    }
    const folder = join(getPlatformShell().application.getAppPath(), "dist/renderer", rendererName);
    const url = buildLocalFileUrl(PRODUCT_SCHEME, join(folder, "index.html"));
    this.logger.warn("Dev server URL unavailable, loading from custom protocol", { rendererName, url });
    return url;
  }

  #reportLaterLoads(name: string, { page }: ShellWindow): void {
    page.on("load-finished", () => this.logger.info("Window finished loading", { name, url: page.url() }));
    page.on("load-failed", ({ code, description, url }) => {
      this.logger.error("Window failed to load", { name, code, description, url });
      if (!description.includes("504")) return;
      this.logger.error("The dev server's module cache may be corrupt and should be cleared", { name });
    });
  }

  /** No two are alike, however quickly they follow each other. */
  #newChildName(): string {
    // Two children in millisecond 1000 become window-1000 and window-1001; a clock set back can't
    // repeat a name either. The state store drops names of this form when it reads its file, so
    // its pattern has to follow a change here.
    this.#lastChildOpenedAt = Math.max(Date.now(), this.#lastChildOpenedAt + 1);
    return `window-${this.#lastChildOpenedAt}`;
  }
}

Injectable(ServiceTokens.EventManager, ServiceTokens.CentralEventBus)(WindowManager);

function readState(window: ShellWindow): WindowState {
  // Found from the actual bounds, since the normal ones of a maximised window may lie on another
  // display.
  const display = getPlatformShell().displays.nearest(window.getBounds());
  return {
    bounds: carryTo(display, window.getNormalBounds()),
    isMaximized: window.isMaximized(),
    isFullScreen: window.isFullScreen(),
    displayId: display.id,
    zoomFactor: window.page.getZoom(),
    firstTime: false,
  };
}

/** A maximised window may have moved to another display, which is where it belongs from then on. */
function carryTo(display: Display, bounds: Bounds): Bounds {
  const earlier = getPlatformShell().displays.nearest(bounds);
  if (earlier.id === display.id) return bounds;
  // The offset within the work area is kept: 10, 20 on a display at 0, 0 becomes 1930, 20 on one
  // at 1920, 0.
  return {
    ...bounds,
    x: bounds.x - earlier.workArea.x + display.workArea.x,
    y: bounds.y - earlier.workArea.y + display.workArea.y,
  };
}

/**
 * Reads the live window, so a reply can differ from what the store holds.
 */
function describe(windowId: string, window: ShellWindow): WindowStateRecord {
  return { windowId, ...readState(window) };
}
