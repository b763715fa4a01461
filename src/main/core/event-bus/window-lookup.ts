import type { ShellWindow } from "../../../shell/api/window.ts";

/** What the bus's routers need of the window manager. */
export interface WindowLookup {
  getMainWindow(): ShellWindow | undefined;
  getWindow(name: string): ShellWindow | undefined;
  getWindowById?(id: string): ShellWindow | undefined;
}
