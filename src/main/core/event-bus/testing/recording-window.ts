import type { ShellWindow } from "../../../../shell/api/window.ts";
import type { WindowLookup } from "../window-lookup.ts";

/** A main window for tests, which can be gone or crashed and keeps what it was sent. */
export class RecordingWindow implements WindowLookup {
  readonly messages: { channel: string; payload: unknown }[] = [];
  isDestroyed = false;
  isCrashed = false;

  readonly window = {
    isDestroyed: () => this.isDestroyed,
    page: {
      isDestroyed: () => this.isDestroyed,
      isCrashed: () => this.isCrashed,
      send: (channel: string, payload: unknown) => this.messages.push({ channel, payload }),
    },
  } as unknown as ShellWindow;

  getMainWindow(): ShellWindow {
    return this.window;
  }

  getWindow(name: string): ShellWindow | undefined {
    return name === "main" ? this.window : undefined;
  }
}
