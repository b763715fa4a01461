/*
 * Checks that there is one manager per process, how it delivers events and signals, and how it
 * looks after handler families. A recording window stands for the main window, and small fake
 * families stand for the handlers. The suite shares a single manager, so cleanup after each test
 * is what keeps listeners, families and the window from leaking into the next.
 */
import { afterEach, describe, expect, it, vi } from "vitest";
import { RecordingWindow } from "../event-bus/testing/recording-window.ts";
import { EventManager } from "./event-manager.ts";
import { HandlerDomain, type RequestHandlers } from "./handler-family.ts";

/**
 * The metadata is fixed, while getInstance is a mock, so a test can read the configuration it
 * received or make it throw.
 */
function family(handlers: RequestHandlers) {
  return {
    getMetadata: () => ({ domain: HandlerDomain.SETTINGS, dependencies: [], requiredServices: [] }),
    getInstance: vi.fn(() => handlers),
  };
}

describe("EventManager", () => {
  const manager = new EventManager();
  afterEach(() => manager.cleanup());

  it("is the same for everyone who constructs it", () => {
    expect(new EventManager()).toBe(manager);
    expect(EventManager.getInstance()).toBe(manager);
  });

  // The same event is emitted before there is a window, while it is open and after it is
  // destroyed. Only the second reaches the window, and the other two must not throw.
  it("sends events to the main window while it is open", () => {
    const main = new RecordingWindow();
    const event = { type: "window:created", windowId: "main" };
    manager.emit(event);
    manager.setWindow(main.window);
    manager.emit(event);
    main.isDestroyed = true;
    manager.emit(event);
    expect(main.messages).toEqual([{ channel: "window:created", payload: event }]);
  });

  it("brings a global signal to every listener and the window, whatever a listener does", async () => {
    const main = new RecordingWindow();
    manager.setWindow(main.window);
    const heard: unknown[] = [];
    manager.subscribeToGlobal("quit", () => {
      throw new Error("at once");
    });
    // This listener fails after the call has returned. The manager has to catch the rejection too,
    // or it would surface as an unhandled one.
    manager.subscribeToGlobal("quit", () => Promise.reject(new Error("later")));
    const unsubscribe = manager.subscribeToGlobal("quit", (...args) => heard.push(args));
    manager.emitGlobal("quit", "now", 1);
    unsubscribe();
    // The two failing listeners are still subscribed for this second signal. The third has left,
    // so it heard one signal while the window received both, the last with an empty argument list.
    manager.emitGlobal("quit");
    expect(heard).toEqual([["now", 1]]);
    expect(main.messages).toEqual([
      { channel: "quit", payload: ["now", 1] },
      { channel: "quit", payload: [] },
    ]);
  });

  it("sets handler families up with the window and cleans up all of them", () => {
    const main = new RecordingWindow();
    // The first family's cleanup throws, which must not keep the second from being cleaned up. The
    // set is emptied all the same, so the cleanup after the test finds no families.
    const failing = { setup: vi.fn(), cleanup: vi.fn().mockThrowOnce(new Error("stuck")) };
    const last = { setup: vi.fn(), cleanup: vi.fn() };
    manager.setWindow(main.window);
    const settings = family(failing);
    manager.registerHandler(settings);
    manager.registerHandler(family(last));
    expect(settings.getInstance).toHaveBeenCalledWith({ window: main.window, service: manager });
    expect(failing.setup).toHaveBeenCalledOnce();
    manager.cleanup();
    expect(last.cleanup).toHaveBeenCalledOnce();
    expect(manager.getHandlers().size).toBe(0);
  });

  it("tells the caller when a family can't be created", () => {
    const refusing = family({ setup: vi.fn() });
    refusing.getInstance.mockImplementation(() => {
      throw new Error("A window is needed");
    });
    expect(() => manager.registerHandler(refusing)).toThrow("A window is needed");
  });
});
