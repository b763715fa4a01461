/** The part of the browser's extension interface that the helper is asked for. */
export interface ChromeApi {
  readonly windows: {
    /**
     * Answers come back by value, so a `ChromeWindow` is a snapshot: its bounds and state do not
     * follow the window, and `get` has to be asked again.
     */
    create(options: ChromeWindowCreation): Promise<ChromeWindow>;
    get(windowId: number): Promise<ChromeWindow>;
    update(windowId: number, changes: ChromeWindowUpdate): Promise<ChromeWindow>;
    remove(windowId: number): Promise<void>;
  };
  /**
   * A factor of 1 is 100 %; 0 sets the tab back to its default zoom.
   */
  readonly tabs: { setZoom(tabId: number, factor: number): Promise<void> };
  readonly system: { readonly display: { getInfo(): Promise<ChromeDisplay[]> } };
  /**
   * `since` counts milliseconds from 1970, so 0 covers all time. `origins` names the sites to
   * clear, `excludeOrigins` the ones to spare.
   */
  readonly browsingData: {
    remove(
      options: { readonly since: number } & (
        | { readonly origins: readonly string[] }
        | { readonly excludeOrigins: readonly string[] }
      ),
      kinds: { readonly localStorage: true } | { readonly indexedDB: true },
    ): Promise<void>;
  };
  /**
   * "system" keeps the machine awake but lets the screen go dark, "display" keeps the screen on
   * too. A later request takes the place of the earlier one.
   */
  readonly power: { requestKeepAwake(level: "system" | "display"): void; releaseKeepAwake(): void };
  readonly notifications: {
    /**
     * An id that is already in use replaces that notification instead of adding a second.
     */
    create(id: string, options: ChromeNotification): Promise<string>;
    clear(id: string): Promise<boolean>;
  };
}

/** The browser's own events, each with what it tells first. */
export interface ChromeEvents {
  "windows.onBoundsChanged": ChromeWindow;
  "windows.onCreated": ChromeWindow;
  /** The focused window's id, −1 when no window of the browser has the focus. */
  "windows.onFocusChanged": number;
  "tabs.onZoomChange": { readonly tabId: number; readonly newZoomFactor: number };
  "system.display.onDisplayChanged": undefined;
  /** The notification's id, as in the next one. */
  "notifications.onClicked": string;
  "notifications.onClosed": string;
}

export type ChromeWindowState = "normal" | "minimized" | "maximized" | "fullscreen";

/**
 * Left of or above the primary display the coordinates are negative.
 */
export interface ChromeRectangle {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

/**
 * The browser rejects a position or size together with the states "minimized", "maximized" and
 * "fullscreen", so such a change takes two calls.
 */
export interface ChromeWindowUpdate extends Partial<ChromeRectangle> {
  readonly focused?: boolean;
  readonly state?: ChromeWindowState;
}

export interface ChromeWindowCreation extends Partial<ChromeRectangle> {
  readonly type: "popup" | "normal";
  readonly url?: string;
  readonly focused?: boolean;
  readonly state?: ChromeWindowState;
}

export interface ChromeWindow extends ChromeRectangle {
  readonly id: number;
  readonly focused: boolean;
  readonly state: ChromeWindowState;
  readonly type: string;
  /**
   * Missing where the browser does not list them, as in the answer of `get` without its `populate`
   * option.
   */
  readonly tabs?: readonly { readonly id: number }[];
}

export interface ChromeDisplay {
  readonly id: string;
  readonly isPrimary: boolean;
  readonly bounds: ChromeRectangle;
  /**
   * The bounds without what the system keeps for itself, such as a taskbar or dock.
   */
  readonly workArea: ChromeRectangle;
}

export interface ChromeNotification {
  readonly type: "basic";
  readonly iconUrl: string;
  readonly title: string;
  readonly message: string;
  readonly silent?: boolean;
  readonly priority?: number;
  readonly requireInteraction?: boolean;
}
