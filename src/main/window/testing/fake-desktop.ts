/*
 * Puts a shell made of spies and in-memory hubs in the place of the platform's, so that window
 * code runs in tests without a real desktop. Constructing it changes global state (environment,
 * terminal output, the provided shell), and `shutdown` takes that back, so the two belong together
 * around a test.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { vi } from "vitest";
import type { ApplicationNotices } from "../../../shell/api/application.ts";
import type { Display, Shell } from "../../../shell/api/shell.ts";
import type { Bounds, WindowOptions } from "../../../shell/api/window.ts";
import { NoticeHub } from "../../../shell/notices/notice-hub.ts";
import { nearestDisplay } from "../../../shell/services/displays.ts";
import { providePlatformShell } from "../../core/platform/platform-shell.ts";
import { FakeRequestHub } from "../../interfaces/SubSystem/testing/fake-request-hub.ts";
import { FakeWindow } from "./fake-window.ts";

export const LEFT_DISPLAY: Display = { id: "left", workArea: { x: 0, y: 0, width: 1920, height: 1080 } };

/** A desktop for tests with a data folder of its own. Windows open at once and paint when told to. */
export class FakeDesktop {
  /**
   * Field initialisers run before the constructor's body, so the folder exists by the time its
   * path goes into the environment.
   */
  readonly userData = mkdtempSync(join(tmpdir(), "kestrune-window-test-"));
  readonly requests = new FakeRequestHub();
  readonly notices = new NoticeHub<ApplicationNotices>();
  readonly windows: FakeWindow[] = [];
  readonly createWindow = vi.fn(async (options: WindowOptions) => {
    const window = new FakeWindow(options);
    this.windows.push(window);
    return window;
  });
  /** What would have been written to the terminal. */
  readonly log = vi.spyOn(process.stdout, "write").mockReturnValue(true);
  readonly openExternal = vi.fn(async (_url: string) => {});
  readonly messageBox = vi.fn(async (_options: object) => 0);
  readonly saveDialog = vi.fn();
  /**
   * Tests may replace this list at any time, as the shell reads it anew on each call.
   */
  displays: readonly Display[] = [LEFT_DISPLAY];

  constructor() {
    vi.stubEnv("TEST_HARNESS", "true");
    vi.stubEnv("TEST_DATA_PATH", this.userData);
    vi.stubEnv("NODE_ENV", "production");
    // The cast hides from the compiler that only the members listed here exist; code that needs
    // another one finds undefined.
    providePlatformShell({
      requests: this.requests,
      application: { on: this.notices.on, registerSchemes: vi.fn(), getAppPath: () => "/app" },
      windows: {
        create: this.createWindow,
        // The youngest window not yet destroyed counts as focused, shown or not: of two windows
        // the second, and the first once the second is gone.
        focused: () => this.windows.findLast((each) => !each.page.isGone),
      },
      displays: {
        all: () => this.displays,
        primary: () => this.displays[0],
        nearest: (bounds: Bounds) => nearestDisplay(bounds, this.displays),
      },
      schemes: { isHandled: () => true, handle: vi.fn() },
      openers: { openExternal: this.openExternal },
      dialogs: { messageBox: this.messageBox, save: this.saveDialog },
    } as unknown as Shell);
  }

  shutdown(): void {
    providePlatformShell(undefined);
    this.log.mockRestore();
    vi.unstubAllEnvs();
    rmSync(this.userData, { recursive: true, force: true });
  }
}
