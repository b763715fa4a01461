/*
 * Exercises the window manager against a fake desktop, from remembered state to opening, closing
 * and the written file. One manager serves all the tests, because a second construction would
 * return the first one anyway; remembered states therefore carry over from test to test, while
 * open windows and the display list are reset around each. The state file has to be written before
 * the manager is built, as it is read only then. Windows open hidden, and paint sends the notice
 * that shows them.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { WindowIpcChannel } from "../../../shared/channels/window.ts";
import { cancellable } from "../../shell/notices/cancellable.ts";
import { CentralEventBus } from "../core/event-bus/central-event-bus.ts";
import { EventManager } from "../core/events/event-manager.ts";
import { FakeDesktop, LEFT_DISPLAY } from "./testing/fake-desktop.ts";
import type { FakeWindow } from "./testing/fake-window.ts";
import { WindowManager } from "./window-manager.ts";

/**
 * Its work area covers x from 1920 to 3520, directly right of a left display that is 1920 wide.
 */
const RIGHT_DISPLAY = { id: "right", workArea: { x: 1920, y: 0, width: 1600, height: 900 } };

/**
 * The bounds have their centre at 2500, 400, which lies on the right display, so they are kept as
 * they are while that display exists.
 */
const savedState = (state: object) => ({
  bounds: { x: 2000, y: 50, width: 1000, height: 700 },
  isMaximized: false,
  isFullScreen: false,
  displayId: "right",
  zoomFactor: 1,
  firstTime: false,
  ...state,
});

describe("WindowManager", () => {
  let desktop: FakeDesktop;
  let stateFile: string;
  let manager: WindowManager;

  beforeAll(async () => {
    desktop = new FakeDesktop();
    stateFile = join(desktop.userData, "config/windows.json");
    mkdirSync(join(desktop.userData, "config"));
    // Each name is one case of remembered state: zoom 0 is out of range, broken has bounds of the
    // wrong type, and the last name has the form that child windows get.
    const states = {
      large: savedState({ isMaximized: true, zoomFactor: 1.5 }),
      tiny: savedState({ zoomFactor: 0 }),
      empty: savedState({ bounds: { x: 0, y: 0, width: 0, height: 0 } }),
      again: savedState({ firstTime: true }),
      broken: { bounds: "everywhere" },
      "window-1700000000000": savedState({}),
    };
    writeFileSync(stateFile, JSON.stringify(states));
    manager = new WindowManager(new EventManager(), new CentralEventBus());
    await manager.initialize();
  });
  beforeEach(() => {
    desktop.displays = [LEFT_DISPLAY, RIGHT_DISPLAY];
  });
  afterEach(() => {
    // The map is live and loses entries as windows go; iterating a Map allows that.
    for (const window of manager.getAllWindows().values()) window.destroy();
    desktop.createWindow.mockClear();
  });
  afterAll(() => desktop.shutdown());

  const open = async (name: string) => (await manager.createWindow(name)) as FakeWindow;
  const paint = (window: FakeWindow) => window.notices.emit("first-paint", undefined);

  it("opens a window where the user left it, before anybody sees it", async () => {
    const window = await open("large");
    expect(window.getBounds()).toEqual({ x: 2000, y: 50, width: 1000, height: 700 });
    expect(window.isShown).toBe(false);
    const seen: unknown[] = [];
    // The focus event marks the moment the window appears, so state and zoom must be in place by
    // then.
    window.on("focus", () => seen.push([window.state, window.page.zoom]));
    paint(window);
    expect(seen).toEqual([["maximized", 1.5]]);
  });

  it("puts a window on a display that is still there", async () => {
    desktop.displays = [LEFT_DISPLAY];
    // The old centre is on no display now, so the window is centred on the left one: (1920 - 1000)
    // / 2 is 460 and (1080 - 700) / 2 is 190.
    expect((await open("large")).getBounds()).toEqual({ x: 460, y: 190, width: 1000, height: 700 });
  });

  it.each(["empty", "again", "broken", "new"])("opens the window %j at default bounds", async (name) => {
    const { width, height } = (await open(name)).getBounds();
    // The first two remember the right display and get 80 percent of 1600 by 900; for broken and
    // new nothing is remembered, so the primary display decides.
    expect([width, height]).toEqual(name === "empty" || name === "again" ? [1280, 720] : [1536, 864]);
  });

  it("keeps the default zoom when the remembered one makes no sense", async () => {
    const window = await open("tiny");
    paint(window);
    expect(window.page.zoom).toBe(1);
  });

  it("writes how windows looked when they closed", async () => {
    // Never painted, so this close must not overwrite the remembered state.
    (await open("large")).close();
    const window = await open("notes");
    paint(window);
    window.setBounds({ x: 10, y: 20, width: 640, height: 480 });
    window.page.setZoom(1.25);
    window.setFullScreen(true);
    window.close();
    // Both windows are closed by now; what is written comes from the states held in memory.
    manager.persistAllWindowStates();
    const states = JSON.parse(readFileSync(stateFile, "utf8"));
    expect(states.notes).toEqual({
      bounds: { x: 10, y: 20, width: 640, height: 480 },
      isMaximized: false,
      isFullScreen: true,
      displayId: "left",
      zoomFactor: 1.25,
      firstTime: false,
    });
    expect(states.large, "closed before it was shown").toMatchObject({ isMaximized: true });
    expect(Object.keys(states)).not.toContain("window-1700000000000");
  });

  it("keeps the earlier size of a maximised window, on the display where it is now", async () => {
    const window = await open("wide");
    paint(window);
    window.setBounds({ x: 10, y: 20, width: 640, height: 480 });
    window.maximize();
    // Moves the maximised window to the other display while its normal bounds stay on the left
    // one; 10 from the left edge becomes 1920 + 10.
    window.setBounds(RIGHT_DISPLAY.workArea);
    window.close();
    manager.persistAllWindowStates();
    expect(JSON.parse(readFileSync(stateFile, "utf8")).wide).toMatchObject({
      bounds: { x: 1930, y: 20, width: 640, height: 480 },
      isMaximized: true,
      displayId: "right",
    });
  });

  it("opens one window for all who ask for it at once", async () => {
    // The calls start before any of them has finished, so the second and third find the first
    // one's pending creation.
    const [first, second, third] = await Promise.all([
      manager.getOrCreateWindow("main"),
      manager.getOrCreateWindow("main"),
      manager.createWindow("main"),
    ]);
    expect([second, third]).toEqual([first, first]);
    expect(desktop.createWindow).toHaveBeenCalledOnce();
    expect(globalThis.mainWindowGlobal).toBe(first);

    const window = first as FakeWindow;
    window.state = "minimized";
    expect(await manager.getOrCreateWindow("main")).toBe(first);
    expect(window.state).toBe("normal");
    window.close();
    expect(globalThis.mainWindowGlobal).toBeUndefined();
  });

  it("tells everyone of a failed opening and tries again for the next", async () => {
    // Only one creation fails, so both rejections come from the same shared attempt.
    desktop.createWindow.mockRejectedValueOnce(new Error("No display"));
    const attempts = [manager.getOrCreateWindow("main"), manager.getOrCreateWindow("main")];
    const outcomes = await Promise.allSettled(attempts);
    expect(outcomes.map(({ status }) => status)).toEqual(["rejected", "rejected"]);
    expect(await manager.getOrCreateWindow("main")).toBe(manager.getMainWindow());
  });

  it("loads the page from the development server, else as it was built", async () => {
    const built = await open("main");
    expect(built.page.loaded).toEqual(["kestrune://local//app/dist/renderer/main_window/index.html"]);
    built.close();
    vi.stubEnv("NODE_ENV", "development");
    vi.stubEnv("MAIN_WINDOW_DEV_SERVER_URL", "http://localhost:5173/main_window");
    const window = await manager.createWindow("main", { initialRoute: "/settings" });
    // In production the server address that was stubbed above is ignored.
    vi.stubEnv("NODE_ENV", "production");
    expect((window as FakeWindow).page.loaded).toEqual(["http://localhost:5173/main_window/#/settings"]);
    expect(
      await manager.waitForDevServerUrl("OTHER_SERVER", { timeoutMs: 5, intervalMs: 1 }),
    ).toBeUndefined();
  });

  it("opens any address in a child window, and none for a text that is no address", async () => {
    const main = await open("main");
    // Opened together, the two may fall in the same millisecond and still need names of their own,
    // or the map would hold fewer windows.
    const children = await Promise.all([
      manager.createChildWindow(main, "https://example.org/form?id=1"),
      manager.createChildWindow(main, "https://example.org/"),
    ]);
    expect((children[0] as FakeWindow).page.loaded).toEqual([
      "https://example.org/form?id=1&window-type=child-window",
    ]);
    expect(manager.getAllWindows().size).toBe(3);
    // The text is parsed before a window is built, so the count stays at 3.
    await expect(manager.createChildWindow(main, "nowhere")).rejects.toThrow();
    expect(manager.getAllWindows().size).toBe(3);
  });

  it("goes back at the user's command only when there is a page before", async () => {
    const window = await open("main");
    const press = () => {
      const notice = cancellable({ command: "back" as const });
      window.notices.emit("command", notice);
      return notice.cancelled;
    };
    expect(press()).toBe(false);
    window.page.history = { back: true };
    expect(press()).toBe(true);
    expect(window.page.history).toEqual({ forward: true });
  });

  it("finds windows and answers how they look", async () => {
    const main = await open("main");
    const notes = await open("notes");
    paint(notes);
    expect(manager.getWindowById(String(main.id))).toBe(main);
    // main was never painted and so never got the focus.
    expect(manager.getFocusedWindow()).toBe(notes);
    const all = await manager.handleIpcRequest(WindowIpcChannel.GET_ALL_WINDOWS, undefined);
    expect(all).toMatchObject({
      data: { windows: [{ windowId: "main" }, { windowId: "notes" }], activeWindowId: "notes" },
    });
    notes.close();
    // The focus passes to the newest window that is left.
    expect(manager.getFocusedWindow()).toBe(main);
    const gone = manager.handleIpcRequest(WindowIpcChannel.GET_MAIN_WINDOW_STATE, { windowId: "notes" });
    expect(await gone).toMatchObject({ success: false, error: { message: "Window not found: notes" } });
  });
});
