import type { PageOptions, ShellWindow, WindowOptions } from "../../shell/api/window.ts";

export interface WindowCreateOptions {
  /** The folder of the page to load: "main_window" for the main window, else the window's name. */
  readonly rendererName?: string;
  /** Where the page starts, without the "#". */
  readonly initialRoute?: string;
  readonly pageSettings?: Omit<PageOptions, "backgroundThrottling">;
  readonly additionalOptions?: Omit<WindowOptions, "page">;
  // Callers may name these; a window's place is remembered and its title is its page's.
  readonly id?: string;
  readonly title?: string;
  readonly width?: number;
  readonly height?: number;
  readonly parent?: ShellWindow;
}

export const MAIN_WINDOW_NAME = "main";

export const MAIN_WINDOW_OPTIONS: WindowCreateOptions = { id: MAIN_WINDOW_NAME, title: "Kestrune" };
