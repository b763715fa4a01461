import { join } from "node:path";
import type { Shell } from "../../shell/api/shell.ts";
import type { ShellWindow } from "../../shell/api/window.ts";
import type { WindowLookup } from "../core/event-bus/window-lookup.ts";

const WINDOW_SIZE = { width: 1280, height: 800 };

/** The one window of the application, as the bus's routers look for it. */
export class MainWindow implements WindowLookup {
  #window: ShellWindow | undefined;

  getMainWindow(): ShellWindow | undefined {
    return this.#window;
  }

  getWindow(name: string): ShellWindow | undefined {
    return name === "main" ? this.#window : undefined;
  }

  getWindowById(id: string): ShellWindow | undefined {
    return String(this.#window?.id) === id ? this.#window : undefined;
  }

  async open({ application, windows }: Shell, onLeavingPage: () => void): Promise<ShellWindow> {
    const window = await windows.create({
      title: application.name,
      ...WINDOW_SIZE,
      center: true,
      show: false,
      page: { bridgeScript: "application" },
    });
    this.#window = window;
    window.on("closed", () => {
      this.#window = undefined;
    });
    window.page.on("navigated", onLeavingPage);
    window.on("first-paint", () => window.show());
    const page = join(application.getAppPath(), "dist/renderer/main_window/index.html");
    await window.page.load(`kestrune://local/${page}`);
    return window;
  }
}
