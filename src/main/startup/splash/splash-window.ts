import type { ShellWindow } from "../../../shell/api/window.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { messageOf } from "../../libs/message-of.ts";
import { wait } from "../../libs/wait.ts";
import { buildSplashPage, SPLASH_ELEMENTS } from "./build-splash-page.ts";

/** Shows how far the start has come. The start never waits for it and never fails because of it. */
export class SplashWindow {
  static readonly MIN_DISPLAY_TIME_MS = 500;

  readonly #logger = OTelLoggerFactory.getLogger("kestrune.startup.splash");
  #window: ShellWindow | undefined;
  #shownAt = 0;
  #isOver = false;

  /** Resolves also when there is no window to be had. */
  async create(): Promise<void> {
    try {
      const window = await openWindow();
      if (this.#isOver) {
        window.destroy();
        return;
      }
      this.#window = window;
      window.on("closed", () => {
        this.#window = undefined;
      });
      await window.page.load(`data:text/html;charset=utf-8,${encodeURIComponent(buildSplashPage())}`);
      window.show();
      this.#shownAt = Date.now();
    } catch (error) {
      if (this.#isOver) return;
      this.#logger.warn("Skipping splash screen; window load did not complete", { error: messageOf(error) });
      this.#dispose();
    }
  }

  updateProgress(step: string, percent: number): void {
    if (!this.#window || this.#window.isDestroyed()) return;
    const status = step.replace(/[\\'"<>&]/g, "");
    const width = `${Math.min(100, Math.max(0, Math.round(percent)))}%`;
    const script = `{
      const bar = document.getElementById("${SPLASH_ELEMENTS.bar}");
      const status = document.getElementById("${SPLASH_ELEMENTS.status}");
      if (bar) bar.style.width = "${width}";
      if (status) status.textContent = "${status}";
    }`;
    // The window may close at any moment.
    this.#window.page.run(script).catch(() => {});
  }

  /** Leaves the window up long enough that it does not merely flicker. */
  async destroy(): Promise<void> {
    this.#isOver = true;
    if (!this.#window) return;
    const remainingMs = this.#shownAt + SplashWindow.MIN_DISPLAY_TIME_MS - Date.now();
    if (remainingMs > 0) await wait(remainingMs);
    this.#dispose();
  }

  isVisible(): boolean {
    return this.#window !== undefined && !this.#window.isDestroyed() && this.#window.isVisible();
  }

  #dispose(): void {
    const window = this.#window;
    this.#window = undefined;
    try {
      window?.destroy();
    } catch {
      // It is gone already.
    }
  }
}

function openWindow(): Promise<ShellWindow> {
  return getPlatformShell().windows.create({
    width: 400,
    height: 240,
    center: true,
    show: false,
    frame: false,
    transparent: true,
    backgroundColor: "#00000000",
    alwaysOnTop: true,
    skipTaskbar: true,
    resizable: false,
    // Its end must not look like that of the application's last window.
    listed: false,
    page: { platformAccess: false, isolated: true },
  });
}
