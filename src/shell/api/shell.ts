import type { ShellApplication } from "./application.ts";
import type { ShellDialogs } from "./dialogs.ts";
import type { Subscribe } from "./notice.ts";
import type { RequestHub } from "./request-hub.ts";
import type { ShellSchemes } from "./scheme.ts";
import type { ShellUpdater } from "./updater.ts";
import type { Bounds, ShellWindows } from "./window.ts";

export interface ShellImage {
  /** The image file's content, in whichever format it came. */
  readonly bytes: Uint8Array;
  /** Whether it is no image that we know. */
  isEmpty(): boolean;
  size(): { readonly width: number; readonly height: number };
}

export interface ShellClipboard {
  writeText(text: string): Promise<void>;
  readText(): Promise<string>;
  writeImage(image: ShellImage): Promise<void>;
  readImage(): Promise<ShellImage>;
}

export interface NotificationOptions {
  readonly title: string;
  readonly body?: string;
  readonly icon?: string;
  readonly silent?: boolean;
  readonly urgency?: "low" | "normal" | "critical";
  readonly onClick?: () => void;
  readonly onFailed?: (error: Error) => void;
}

export interface ShellNotifications {
  isSupported(): boolean;
  notify(options: NotificationOptions): { close(): void };
}

export interface ShellOpeners {
  /** The reason of a refusal, empty when the file was handed to its program. */
  openPath(path: string): Promise<string>;
  openExternal(url: string): Promise<void>;
  showInFolder(path: string): void;
}

export interface Display {
  /** Stays the same between runs. */
  readonly id: string;
  readonly workArea: Bounds;
}

export interface ShellDisplays {
  primary(): Display;
  all(): readonly Display[];
  nearest(bounds: Bounds): Display;
}

export interface PowerNotices {
  suspend: undefined;
  resume: undefined;
  lock: undefined;
  unlock: undefined;
  mains: undefined;
  battery: undefined;
  shutdown: undefined;
  "thermal-state": { readonly state: string };
  "speed-limit": { readonly limitPercent: number };
  "login-active": undefined;
  "login-inactive": undefined;
}

export interface ShellPower {
  startBlocker(kind: "prevent-app-suspension"): number;
  stopBlocker(id: number): void;
  readonly on: Subscribe<PowerNotices>;
}

export interface ShellSystem {
  /** Bytes that this user can still write on the path's volume. */
  freeBytes(path: string): Promise<number>;
  /** Which file a path is, without following a final link. */
  fileIdentity(path: string): Promise<{ readonly device: bigint; readonly inode: bigint }>;
  openFullDiskAccessSettings(): Promise<void>;
}

/** Untouched until first used, so that no keyring prompt appears at start. */
export interface ShellSecureStorage {
  /**
   * Fetches the key, without which nothing else works here. The system may ask the user for a password, and whoever calls
   * meanwhile waits for the same question. Never fails: `isAvailable` tells what came of it.
   */
  open(): Promise<void>;
  /** Whether `open` would ask the user nothing. Only Linux can tell; elsewhere it is never certain. */
  opensSilently(): Promise<boolean>;
  isAvailable(): boolean;
  backendName(): string;
  /** Falls back to a key kept beside the data, after the user's consent. */
  usePlainText(on: boolean): void;
  hasPlainTextKey(): boolean;
  needsPlainTextKey(bytes: Uint8Array): boolean;
  /** What was encrypted with it can't be read afterwards. */
  deletePlainTextKey(): void;
  encrypt(text: string): Uint8Array;
  decrypt(bytes: Uint8Array): string;
}

/** Everything that the application asks of the desktop. Another shell could stand behind it. */
export interface Shell {
  /** Resolves once windows can be shown. Until then whoever creates one waits, and displays are not known. */
  whenOpen(): Promise<void>;
  readonly application: ShellApplication;
  readonly windows: ShellWindows;
  readonly requests: RequestHub;
  readonly schemes: ShellSchemes;
  readonly dialogs: ShellDialogs;
  readonly openers: ShellOpeners;
  readonly clipboard: ShellClipboard;
  /** From bytes, a file's path or a data address. */
  image(source: Uint8Array | string): ShellImage;
  readonly notifications: ShellNotifications;
  readonly displays: ShellDisplays;
  readonly power: ShellPower;
  readonly system: ShellSystem;
  readonly secureStorage: ShellSecureStorage;
  /** Only where an installed application can be replaced. */
  readonly updater?: ShellUpdater;
}
