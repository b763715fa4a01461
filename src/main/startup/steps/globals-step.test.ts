/*
 * Runs the step once against a small shell object that the setup hands to the platform. What the
 * step registers on the request hub lands in a map, so the test can play the page and call the
 * listener itself. After the test the shell is withdrawn again.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { AppearanceIpcChannel } from "../../../../shared/channels/appearance.ts";
import type { RequestHandler } from "../../../shell/api/request-hub.ts";
import type { Shell } from "../../../shell/api/shell.ts";
import { providePlatformShell } from "../../core/platform/platform-shell.ts";
import { GlobalsStep } from "./globals-step.ts";

const setThemeSource = vi.fn();
const listeners = new Map<string, RequestHandler>();

beforeEach(() => {
  const application = { name: "Kestrune", setThemeSource, getPath: () => "/data", getAppPath: () => "/app" };
  const requests = { on: (channel: string, listener: RequestHandler) => listeners.set(channel, listener) };
  providePlatformShell({ application, requests } as unknown as Shell);
});
afterEach(() => providePlatformShell(undefined));

it("offers the older interface to all, and gives the system the window's colours", async () => {
  await new GlobalsStep().run();
  expect(globalThis.APP_NAME).toBe("Kestrune");
  // The step sets 30 seconds; asking for 20 leaves room for a slow run.
  expect(globalThis.DATASTORE_SCHEDULES.waitUntil.getTime()).toBeGreaterThan(Date.now() + 20_000);
  expect(globalThis.INTERFACE_API.INTERFACE_SHELL).toHaveProperty("showAlertDialog");

  // The flush fails on purpose: the listener has to swallow the rejection, which would otherwise
  // go unhandled.
  const flushStorage = vi.fn().mockRejectedValue(new Error("closing"));
  const event = { sender: { id: 1, page: { flushStorage } } } as never;
  for (const mode of ["dark", "blue", 7, undefined, "system"]) {
    listeners.get(AppearanceIpcChannel.SET_NATIVE_THEME)!(event, mode);
  }
  // "blue", 7 and undefined are dropped before the shell or the page is touched, so of five calls
  // two get through.
  expect(setThemeSource.mock.calls).toEqual([["dark"], ["system"]]);
  expect(flushStorage).toHaveBeenCalledTimes(2);
});
