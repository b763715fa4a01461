/*
 * Tests the splash window on a fake desktop and with fake timers, so that its minimum display time
 * can be walked through by the millisecond. The cases are a normal close, an end that comes before
 * the window does, a page that fails to load, and progress with awkward text and numbers.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { FakeDesktop } from "../../window/testing/fake-desktop.ts";
import { SplashWindow } from "./splash-window.ts";

let desktop: FakeDesktop;
let splash: SplashWindow;

beforeEach(() => {
  vi.useFakeTimers();
  desktop = new FakeDesktop();
  splash = new SplashWindow();
});
afterEach(() => {
  desktop.shutdown();
  vi.useRealTimers();
});

describe("SplashWindow", () => {
  it("stays long enough to be seen", async () => {
    await splash.create();
    expect(splash.isVisible()).toBe(true);
    await vi.advanceTimersByTimeAsync(100);
    const closing = splash.destroy();
    // Of the 500 ms, 100 have passed, so 400 remain: after 399 the window is still up, and one
    // more closes it.
    await vi.advanceTimersByTimeAsync(399);
    expect(splash.isVisible()).toBe(true);
    await vi.advanceTimersByTimeAsync(1);
    await closing;
    expect(desktop.windows[0]!.isDestroyed()).toBe(true);
  });

  it("never appears when the start ends first", async () => {
    const opening = splash.create();
    // There is no window yet, so this only marks the end; create sees the mark once it has its
    // window and destroys it.
    await splash.destroy();
    await opening;
    expect(desktop.windows[0]!.isDestroyed()).toBe(true);
    expect(splash.isVisible()).toBe(false);
  });

  it("leaves nothing behind when its page can't be loaded", async () => {
    const create = desktop.createWindow.getMockImplementation()!;
    desktop.createWindow.mockImplementationOnce(async (options) => {
      const window = await create(options);
      vi.spyOn(window.page, "load").mockRejectedValue(new Error("net::ERR_ABORTED"));
      return window;
    });
    await splash.create();
    expect(desktop.windows[0]!.isDestroyed()).toBe(true);
    expect(splash.isVisible()).toBe(false);
  });

  it("shows progress whatever it is told", async () => {
    await splash.create();
    const run = vi.spyOn(desktop.windows[0]!.page, "run").mockRejectedValue(new Error("closing"));
    splash.updateProgress(`<b>"It's"</b> \\done & well`, 104.6);
    const elements = { "progress-bar": { style: { width: "" } }, status: { textContent: "" } };
    const document = { getElementById: (id: keyof typeof elements) => elements[id] };
    // Runs the script as the page would, on a minimal document. The 104.6 is rounded to 105 and
    // held at 100%, and quotes, angle brackets, ampersand and backslash are gone from the text.
    new Function("document", (run.mock.calls as unknown[][])[0]![0] as string)(document);
    expect(elements).toEqual({
      "progress-bar": { style: { width: "100%" } },
      status: { textContent: "bIts/b done  well" },
    });

    await vi.advanceTimersByTimeAsync(500);
    await splash.destroy();
    // The window is gone, so no second script may be sent.
    splash.updateProgress("Too late", 100);
    expect(run).toHaveBeenCalledTimes(1);
  });
});
