/*
 * Starts a real browser and has it load the helper a second time while `HelperExtension.install`
 * is still busy with the first worker. A call afterwards must get its answer from whichever worker
 * is left.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { expect, it, vi } from "vitest";
import { BrowserProcess } from "./browser-process.ts";
import { HelperExtension } from "./helper-extension.ts";

const START_TIMEOUT_MS = 60_000;

// A start after a kill does this now and then.
it.each([
  ["before it is reached", 200],
  ["while or after it is being equipped", 0],
])(
  "finds the next helper when the browser replaces one %s",
  async (_moment, headStartMs) => {
    vi.stubEnv("DISPLAY", undefined).stubEnv("WAYLAND_DISPLAY", undefined);
    const userDataFolder = mkdtempSync(join(tmpdir(), "kestrune-helper-"));
    const origin = { port: 1, admit: async () => {} };
    const process = await BrowserProcess.start({ userDataFolder, origin, isPackaged: true });
    try {
      const { browser, session } = process;
      const load = vi.spyOn(session, "send");
      const waitForTarget = browser.waitForTarget.bind(browser);
      // Only the first wait is tampered with; later ones reach the real method.
      vi.spyOn(browser, "waitForTarget").mockImplementationOnce(async (...wish) => {
        const found = await waitForTarget(...wish);
        // The first message since the spy was set is the one that loads the extension; sent again,
        // it makes the browser replace the worker just found.
        void session.send(...load.mock.calls[0]!);
        await sleep(headStartMs);
        return found;
      });
      const helper = await HelperExtension.install(process);
      // A call may hit a worker that is just ending and fail, so it is repeated.
      await expect
        .poll(() => helper.call((chrome) => chrome.system.display.getInfo()), { timeout: 15_000 })
        .toHaveLength(1);
    } finally {
      await process.close();
      rmSync(userDataFolder, { recursive: true, force: true, maxRetries: 10 });
    }
  },
  START_TIMEOUT_MS,
);
