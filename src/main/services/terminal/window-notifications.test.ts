import { expect, it } from "vitest";
import { RecordingWindow } from "../../core/event-bus/testing/recording-window.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { WindowNotifications } from "./window-notifications.ts";

it("keeps what the window must hear until there is one, in order", () => {
  const desktop = new RecordingWindow();
  desktop.isDestroyed = true;
  const notifications = new WindowNotifications(() => desktop.window, OTelLoggerFactory.getLogger("test"));
  const heard = () => desktop.messages.map(({ payload }) => (payload as { value: unknown }).value);
  notifications.queueOrSend("terminalSetupState", 1);
  notifications.queueOrSend("terminalSetupState", 2);
  expect(heard()).toEqual([]);

  desktop.isDestroyed = false;
  notifications.queueOrSend("terminalSetupState", 3);
  expect(heard()).toEqual([1, 2, 3]);
  desktop.isDestroyed = true;
  notifications.queueOrSend("terminalSetupState", 4);
  desktop.isDestroyed = false;
  notifications.setRendererReady();
  expect(heard()).toEqual([1, 2, 3, 4]);
  expect(desktop.messages[0]).toEqual({
    channel: "settings-updated",
    payload: { key: "terminalSetupState", value: 1 },
  });
});
