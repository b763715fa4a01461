import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import {
  type MigrationErrorNotice,
  type MigrationProgressUpdate,
  MigrationRendererChannel,
} from "../../../../shared/channels/migration.ts";
import type { ShellWindow } from "../../../shell/api/window.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { isDevelopmentMode } from "../../core/platform/is-development-mode.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { messageOf } from "../../libs/message-of.ts";
import { wait } from "../../libs/wait.ts";
import { START_WINDOW_FONTS } from "../splash/start-window-fonts.ts";
import { MIGRATION_PROGRESS_BRIDGE } from "./migration-progress-bridge.ts";

const PAGE = "migration/migration-progress.html";
const MIN_DISPLAY_TIME_MS = 800;

/** Tells the user that vaults are being upgraded. Without a window all its signals are dropped. */
export class MigrationProgressWindow {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.startup.migration");
  #window: ShellWindow | undefined;
  #shownAt = 0;

  /** Never fails: the upgrade goes on without a window. */
  async create(): Promise<void> {
    let window: ShellWindow | undefined;
    try {
      const page = pagePath();
      if (!existsSync(page)) {
        this.#logger.warn("Migration progress HTML not found, skipping window", { path: page });
        return;
      }
      window = await openWindow();
      window.on("closed", () => {
        this.#window = undefined;
      });
      await window.page.load(
        `data:text/html;charset=utf-8,${encodeURIComponent(await readFile(page, "utf8"))}`,
      );
      await window.page.addStyle(START_WINDOW_FONTS);
      window.show();
      this.#window = window;
      this.#shownAt = Date.now();
    } catch (error) {
      this.#logger.error("Failed to create migration progress window", { error: messageOf(error) });
      window?.destroy();
    }
  }

  updateProgress(progress: MigrationProgressUpdate): void {
    this.#send(MigrationRendererChannel.PROGRESS, progress);
  }

  notifyComplete(): void {
    this.#send(MigrationRendererChannel.COMPLETE);
  }

  notifyError(notice: MigrationErrorNotice): void {
    this.#send(MigrationRendererChannel.ERROR, notice);
  }

  /** Leaves the window up long enough that it does not merely flicker. */
  async destroy(): Promise<void> {
    if (!this.#window) return;
    const remainingMs = this.#shownAt + MIN_DISPLAY_TIME_MS - Date.now();
    if (remainingMs > 0) await wait(remainingMs);
    try {
      this.#window?.close();
    } catch {
      // It is gone already.
    }
    this.#window = undefined;
  }

  #send(channel: string, payload?: unknown): void {
    if (!this.#window || this.#window.isDestroyed()) return;
    try {
      this.#window.page.send(channel, payload);
    } catch (error) {
      this.#logger.debug("Migration progress window missed a signal", { channel, error: messageOf(error) });
    }
  }
}

function openWindow(): Promise<ShellWindow> {
  return getPlatformShell().windows.create({
    title: "Kestrune",
    width: 480,
    height: 260,
    center: true,
    show: false,
    frame: false,
    transparent: true,
    alwaysOnTop: true,
    skipTaskbar: true,
    // Its end must not look like that of the application's last window.
    listed: false,
    resizable: false,
    page: { bridgeScript: MIGRATION_PROGRESS_BRIDGE, isolated: true, platformAccess: false },
  });
}

function pagePath(): string {
  if (isDevelopmentMode()) return join(process.cwd(), "src/renderer", PAGE);
  return join(getPlatformShell().application.getAppPath(), "dist/renderer", PAGE);
}
