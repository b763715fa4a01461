import { setImmediate } from "node:timers/promises";
import { afterAll, beforeAll, beforeEach, describe, expect, it } from "vitest";
import { BridgeChannel } from "../../../../shared/channels/bridge.ts";
import type { RequestEvent, RequestHandler } from "../../../shell/api/request-hub.ts";
import { cancellable } from "../../../shell/notices/cancellable.ts";
import { FakeDesktop } from "../testing/fake-desktop.ts";
import { FakeWindow } from "../testing/fake-window.ts";
import { DeepLinkUrlHelper } from "./deep-link-url-helper.ts";
import { ProtocolManager } from "./protocol-manager.ts";

describe("ProtocolManager", () => {
  let desktop: FakeDesktop;
  let manager: ProtocolManager;
  let window: FakeWindow;
  let announce: RequestHandler;

  const say = (page: FakeWindow["page"]) => announce({ sender: { id: 1, page } } as unknown as RequestEvent);

  beforeAll(() => {
    desktop = new FakeDesktop();
    const { requests } = desktop;
    requests.on = (channel, listener) => {
      if (channel === BridgeChannel.PAGE_READY) announce = listener;
    };
    manager = new ProtocolManager();
  });
  beforeEach(() => {
    window = new FakeWindow({});
    window.state = "minimized";
    manager.setWindow(window);
    say(window.page);
  });
  afterAll(() => desktop.shutdown());

  it.each([
    "kestrune://vault/vault-7/block/42",
    "kestrune://vault/vault-7/context-package/p1/manifest",
    "kestrune://collection/c-1",
  ])("shows the resource of %s", async (uri) => {
    await manager.handleProtocolRequest(uri);
    expect(window.page.sent).toEqual([{ channel: "mcp:resource:navigate", payload: { uri } }]);
    expect([window.state, window.focusCount]).toEqual(["normal", 1]);
  });

  it.each([
    ["kestrune://vault/vault-7/", "/vault-7/", {}],
    ["kestrune://project/guid/g-1", "/guid/g-1", {}],
    ["kestrune://search?q=a+b&q=c", "", { q: "c" }],
    ["kestrune://Block/1", "/1", {}],
  ])("sends %s to the window's router", async (uri, route, params) => {
    await manager.handleProtocolRequest(uri);
    const payload = { route, params, timestamp: expect.any(Number) };
    expect(window.page.sent).toEqual([{ channel: "url-navigation", payload }]);
    expect([window.state, window.focusCount]).toEqual(["minimized", 0]);
  });

  it("holds the link that started the application until the page listens", async () => {
    const starting = new FakeWindow({});
    manager.setWindow(starting);
    desktop.notices.emitOrHold("open-url", cancellable({ url: "kestrune://block/1" }));
    manager.setup();
    await setImmediate();
    expect(starting.page.sent).toEqual([]);
    say(starting.page);
    await setImmediate();
    expect(starting.page.sent).toHaveLength(1);
  });

  it("follows the main window when it was closed and opened again", async () => {
    const reopened = new FakeWindow({});
    window.destroy();
    await manager.handleProtocolRequest("kestrune://block/1");
    globalThis.mainWindowGlobal = reopened;
    say(reopened.page);
    await manager.handleProtocolRequest("kestrune://block/2");
    globalThis.mainWindowGlobal = undefined;
    expect(reopened.page.sent).toEqual([
      { channel: "mcp:resource:navigate", payload: { uri: "kestrune://block/2" } },
    ]);
  });

  it("passes on the failure of a text that is no address", async () => {
    await expect(manager.handleProtocolRequest("not a link")).rejects.toThrow("Invalid URL");
  });
});

it("reads and builds links", () => {
  const links = new DeepLinkUrlHelper();
  expect(links.parseUrl("kestrune://open/settings?tab=ai")).toEqual({
    action: "settings",
    params: { tab: "ai" },
  });
  expect(links.buildUrl("search", { q: "a b" })).toBe("kestrune://search?q=a+b");
});
