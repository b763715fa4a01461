/** The part of the browser's extension interface that the helper is asked for. */
export interface ChromeApi {
  readonly windows: {
    create(options: ChromeWindowCreation): Promise<ChromeWindow>;
    get(windowId: number): Promise<ChromeWindow>;
    getAll(): Promise<ChromeWindow[]>;
    update(windowId: number, changes: ChromeWindowUpdate): Promise<ChromeWindow>;
    remove(windowId: number): Promise<void>;
  };
  readonly tabs: {
    query(filter: { windowId?: number }): Promise<ChromeTab[]>;
    getZoom(tabId: number): Promise<number>;
    setZoom(tabId: number, factor: number): Promise<void>;
  };
  readonly system: {
    readonly display: { getInfo(): Promise<ChromeDisplay[]> };
  };
  readonly power: {
    requestKeepAwake(level: "system" | "display"): void;
    releaseKeepAwake(): void;
  };
  readonly notifications: {
    create(id: string, options: ChromeNotification): Promise<string>;
    clear(id: string): Promise<boolean>;
    getPermissionLevel(): Promise<"granted" | "denied">;
  };
}

/** The browser's own events, each with the arguments of its listeners. */
export interface ChromeEvents {
  "windows.onBoundsChanged": [window: ChromeWindow];
  "windows.onCreated": [window: ChromeWindow];
  "windows.onRemoved": [windowId: number];
  /** −1 when no window of the browser is focused. */
  "windows.onFocusChanged": [windowId: number];
  "tabs.onZoomChange": [change: { tabId: number; oldZoomFactor: number; newZoomFactor: number }];
  "system.display.onDisplayChanged": [];
  "notifications.onClicked": [notificationId: string];
  "notifications.onClosed": [notificationId: string, byUser: boolean];
}

export type ChromeWindowState = "normal" | "minimized" | "maximized" | "fullscreen";

export interface ChromeRectangle {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

export interface ChromeWindowUpdate extends Partial<ChromeRectangle> {
  readonly focused?: boolean;
  readonly drawAttention?: boolean;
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
  readonly tabs?: readonly ChromeTab[];
}

export interface ChromeTab {
  readonly id: number;
  readonly windowId: number;
  readonly url?: string;
}

export interface ChromeDisplay {
  readonly id: string;
  readonly isPrimary: boolean;
  readonly bounds: ChromeRectangle;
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
