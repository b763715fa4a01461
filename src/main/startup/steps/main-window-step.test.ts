/*
 * Runs the step with plain objects for the managers and the real container. One test follows a run
 * that succeeds although the terminal fails, the other a run that breaks off halfway and is
 * repeated on the same step object. That object matters, as it remembers what has been done; a new
 * one would start from nothing.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { WindowEventType } from "../../../../shared/channels/window.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { StartupContext } from "../pipeline/startup-context.ts";
import { MainWindowStep } from "./main-window-step.ts";

const logger = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };
const container = DIContainer.getInstance();
const context = { container } as StartupContext;
const window = {};
const navigationHandler = {};
const windows = {
  getWindow: vi.fn(),
  createWindow: vi.fn(async () => {
    // From here on the window can be looked up, as after a real creation, so a second run finds it
    // and creates none.
    windows.getWindow.mockReturnValue(window);
    return window;
  }),
  initialize: vi.fn(),
};
const events = { setWindow: vi.fn(), registerHandler: vi.fn(), emit: vi.fn() };
const links = { setWindow: vi.fn(), setup: vi.fn() };

beforeEach(() => {
  vi.clearAllMocks();
  // Clearing the mocks keeps their return values, so the window of an earlier test would still be
  // found without this.
  windows.getWindow.mockReset();
});
afterEach(() => container.reset());

function createStep(): MainWindowStep {
  const options = { id: "main", title: "Kestrune", navigationHandler } as never;
  return new MainWindowStep(windows as never, events as never, links as never, logger, options);
}

it("opens the main window and tells everybody who works with it", async () => {
  // The terminal fails on purpose: the run must succeed all the same and leave one warning.
  const setRendererReady = vi.fn(() => {
    throw new Error("offline");
  });
  container.bind(ServiceTokens.KestruneTerminalSubsystem, { setRendererReady }, { type: "singleton" });
  await createStep().run(context);
  expect(events.setWindow).toHaveBeenCalledWith(window);
  expect(links.setWindow).toHaveBeenCalledWith(window);
  expect(events.registerHandler).toHaveBeenCalledWith(navigationHandler);
  expect(events.emit).toHaveBeenCalledWith({
    type: WindowEventType.WINDOW_CREATED,
    windowId: "main",
    timestamp: expect.any(Number),
  });
  expect(setRendererReady).toHaveBeenCalledTimes(1);
  expect(logger.warn).toHaveBeenCalledTimes(1);
});

it("repeats nothing that has succeeded when it is tried again", async () => {
  // Only the first call throws. By then the window exists, and the window manager and the links
  // are set up.
  events.registerHandler.mockImplementationOnce(() => {
    throw new Error("no handler");
  });
  const step = createStep();
  await expect(step.run(context)).rejects.toThrow("no handler");
  await step.run(context);
  expect(windows.createWindow).toHaveBeenCalledTimes(1);
  expect(windows.initialize).toHaveBeenCalledTimes(1);
  expect(links.setup).toHaveBeenCalledTimes(1);
  // The failed registration is the one piece of work that is done again.
  expect(events.registerHandler).toHaveBeenCalledTimes(2);
});
