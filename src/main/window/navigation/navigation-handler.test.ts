/*
 * Tests the guards on the main window's page by firing its notices and looking at what followed:
 * addresses given to the system, child windows, messages to the page and the log. One handler is
 * registered for all the tests, while each test opens its own main window. That window is guarded
 * because the handler hears of every window that is built. Feedback requests and the parser of
 * window features are tested as well.
 */
import { setImmediate } from "node:timers/promises";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { EventManager } from "../../core/events/event-manager.ts";
import type { OAuthService } from "../../services/oauth/oauth-service.ts";
import { setRunningOAuthService } from "../../services/oauth/running-oauth-service.ts";
import { FakeDesktop } from "../testing/fake-desktop.ts";
import type { FakeWindow } from "../testing/fake-window.ts";
import { WindowManager } from "../window-manager.ts";
import { WindowNavigationHandler } from "./navigation-handler.ts";
import { parseWindowFeatures } from "./window-features.ts";

describe("NavigationHandler", () => {
  let desktop: FakeDesktop;
  let windows: WindowManager;
  let main: FakeWindow;
  const handleCallback = vi.fn();

  beforeAll(async () => {
    desktop = new FakeDesktop();
    // The handler reads its settings when it is constructed, so the address has to be set before
    // it is registered.
    vi.stubEnv("KESTRUNE_FEEDBACK_URL", "https://feedback.example.org/form");
    const events = new EventManager();
    windows = new WindowManager(events, new CentralEventBus());
    setRunningOAuthService({ handleCallback } as unknown as OAuthService);
    // Registering needs an open main window. It is closed again below, so the tests see only
    // windows that were built later.
    await windows.createWindow("main");
    events.registerHandler(WindowNavigationHandler);
    windows.getMainWindow()!.close();
  });
  // The guards also watch a main window that is opened again.
  beforeEach(async () => {
    main = (await windows.createWindow("main")) as FakeWindow;
  });
  afterEach(() => {
    for (const window of windows.getAllWindows().values()) window.destroy();
    // Forgets the calls but keeps what the fakes do.
    vi.clearAllMocks();
  });
  afterAll(() => {
    setRunningOAuthService(undefined);
    desktop.shutdown();
  });

  // What the windows beside the main one have loaded, which shows that a child window was opened
  // and where it leads.
  const childAddresses = () =>
    [...windows.getAllWindows()]
      .filter(([name]) => name !== "main")
      .flatMap(([, window]) => (window as FakeWindow).page.loaded);

  // Each address comes with what it must cause; an empty object means that nothing is opened
  // anywhere.
  it.each([
    ["https://example.org/a", { system: ["https://example.org/a"] }],
    ["mailto:ada@example.org", { system: ["mailto:ada@example.org"] }],
    ["x-devonthink-item://1", { system: ["x-devonthink-item://1"] }],
    ["ftp://example.org/?popup", {}],
    ["file:///etc/passwd", {}],
    ["http://localhost:5173/page", {}],
    ["http://kestrune.localhost/page", {}],
    ["kestrune://local//app/dist/renderer/main_window/index.html", {}],
    ["kestrune://vault/v/block/1", {}],
    ["https://example.org/?popup", { children: ["https://example.org/?popup=&window-type=child-window"] }],
    [
      "http://127.0.0.1/external-content/1",
      { children: ["http://127.0.0.1/external-content/1?window-type=child-window"] },
    ],
  ])("keeps the page and acts on a link or a wish for a window to %s", async (url, outcome) => {
    const expected = { system: [], children: [], ...outcome };
    // Fires one notice and collects its effects, then removes the child windows and the recorded
    // calls, so the second way of asking starts from nothing.
    const act = async (wish: () => void) => {
      wish();
      // The guards don't wait for the work that they start, so its effects are there only after a
      // turn of the event loop.
      await setImmediate();
      const result = { system: desktop.openExternal.mock.calls.flat(), children: childAddresses() };
      for (const [name, window] of windows.getAllWindows()) if (name !== "main") window.destroy();
      vi.clearAllMocks();
      return result;
    };
    // False means that the navigation was cancelled. A link and a wish for a new window must then
    // have the same outcome.
    expect(await act(() => expect(main.page.wishFor("will-navigate", url)).toBe(false))).toEqual(expected);
    const request = { url, frameName: "", features: "" };
    expect(await act(() => main.page.notices.emit("open-request", request))).toEqual(expected);
  });

  // A redirect is only allowed or cancelled. The sign-in callback has to pass, although a link to
  // it would be cancelled.
  it.each([
    ["https://example.org/", false],
    ["http://localhost:5173/", true],
    ["http://localhost:3344/oauth2/google?code=1", true],
  ])("answers whether a redirect may lead to %s", (url, isAllowed) => {
    expect(main.page.wishFor("will-redirect", url)).toBe(isAllowed);
  });

  it("ends a sign-in only with its code and state, and keeps both out of the log", async () => {
    // A refused sign-in makes the handler log an error, which is where the code or state could
    // slip out.
    handleCallback.mockResolvedValue({ success: false, provider: "google", error: "Expired" });
    const address = "http://localhost:3344/oauth2/google";
    // Without a state this address must fail before it reaches the service, so the only call
    // expected below comes from the second address.
    main.page.wishFor("will-navigate", `${address}?code=secret-code`);
    main.page.notices.emit("open-request", {
      url: `${address}?code=secret-code&state=secret-state`,
      frameName: "",
      features: "",
    });
    await setImmediate();
    expect(handleCallback.mock.calls).toEqual([["google", "secret-code", "secret-state"]]);
    const log = desktop.log.mock.calls.join();
    expect(log).toContain("State token not found in callback URL");
    expect(log).not.toContain("secret");
  });

  it("tells the page of a missing main document, not of a frame's", () => {
    const failure = { url: "kestrune://local//a", code: -6, description: "ERR_FILE_NOT_FOUND" };
    // The right code in a frame, then another code in the main document: neither may reach the
    // page.
    main.page.notices.emit("load-failed", { ...failure, isMainFrame: false });
    main.page.notices.emit("load-failed", { ...failure, code: -105, isMainFrame: true });
    expect(main.page.sent).toEqual([]);
    main.page.notices.emit("load-failed", { ...failure, isMainFrame: true });
    expect(main.page.sent).toEqual([
      { channel: "navigation-error", payload: { type: "not-found", url: failure.url } },
    ]);
  });

  it("opens the feedback form beside the main window", async () => {
    expect(await desktop.requests.invoke("has-feedback")).toBe(true);
    expect(await desktop.requests.invoke("feedback-open")).toEqual({ success: true });
    // The window's type is added to the address that was configured.
    expect(childAddresses()).toEqual(["https://feedback.example.org/form?window-type=child-window"]);
    // With the main window gone there is nothing to open the form beside, and the request is
    // answered with the reason instead of rejecting.
    main.close();
    const error = "Window main not found";
    expect(await desktop.requests.invoke("feedback-open")).toEqual({ success: false, error });
  });
});

it("reads what a page wants of a new window", () => {
  // "600px" is read as 600, the later "Width=1" doesn't change the width of 800, and "popup"
  // without a value adds nothing.
  expect(parseWindowFeatures("width=800, height=600px,resizable=yes,fullscreen=no,Width=1,popup")).toEqual({
    width: 800,
    height: 600,
    resizable: true,
    fullscreen: false,
  });
});
