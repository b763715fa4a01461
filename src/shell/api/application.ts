import type { Cancellable, Subscribe } from "./notice.ts";
import type { ShellImage } from "./shell.ts";
import type { ShellWindow } from "./window.ts";

export const SHELL_PATH_NAMES = [
  "home",
  "appData",
  "userData",
  "sessionData",
  "temp",
  "exe",
  "module",
  "desktop",
  "documents",
  "downloads",
  "music",
  "pictures",
  "videos",
  "logs",
  "crashDumps",
] as const;

export type ShellPathName = (typeof SHELL_PATH_NAMES)[number];

export interface ApplicationNotices {
  ready: undefined;
  /** The user asked for the application again without a document (a click on its dock icon). */
  activation: undefined;
  "last-window-closed": undefined;
  /** The user wants to quit, in this window; cancelled, nothing begins, and whoever cancelled may quit later. */
  "quit-wish": Cancellable & { readonly window: ShellWindow };
  /** Quitting begins; cancelled, nothing closes. */
  "quit-request": Cancellable;
  /** All windows are closed; cancelled, the process lives on without them. */
  "quit-pending": Cancellable;
  /** The application ends once the work named here has. */
  "final-quit": { waitFor(work: Promise<unknown>): void };
  "another-instance": { readonly arguments: readonly string[]; readonly workingDirectory: string };
  /** Held back until someone subscribes; also carries the link of a first launch. */
  "open-url": Cancellable & { readonly url: string };
}

export interface SchemePrivileges {
  readonly scheme: string;
  readonly secure?: boolean;
  readonly standard?: boolean;
  readonly fetch?: boolean;
  readonly stream?: boolean;
}

export interface ShellApplication {
  readonly name: string;
  readonly version: string;
  readonly isPackaged: boolean;
  readonly shellVersion?: string;
  readonly resourcesPath: string;
  getAppPath(): string;
  /** Throws for a name outside `SHELL_PATH_NAMES`. */
  getPath(name: ShellPathName): string;
  /** Throws once something has read the user-data folder. */
  setPath(name: "userData", folder: string): void;
  isReady(): boolean;
  whenReady(): Promise<void>;
  /** One holder per user-data folder; granted again to its holder; a refusal hands our arguments to the holder. */
  requestLock(): Promise<boolean>;
  hasLock(): boolean;
  /** Once this application is bound to end: whoever starts it from now on waits for that, and gets a new one. */
  refuseLaunches(): void;
  /** Returns at once; windows, then listeners, may still cancel. */
  quit(): void;
  /** Ends now, without notices. */
  exit(code?: number): void;
  /** All that pages have stored, and the browser has noted of them, goes once that has ended. */
  forgetPages(): void;
  /** A new process starts once this one has ended. */
  relaunch(): void;
  /** Throws after ready. */
  registerSchemes(schemes: readonly SchemePrivileges[]): void;
  setThemeSource(source: "light" | "dark" | "system"): void;
  /** Only where the desktop has a dock whose icon can be chosen. */
  setDockIcon?(image: ShellImage): void;
  readonly on: Subscribe<ApplicationNotices>;
}
