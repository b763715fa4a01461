import { describe, expect, it, vi } from "vitest";
import type { ApplicationNotices } from "../api/application.ts";
import type { Cancellable } from "../api/notice.ts";
import type { ShellWindow, WindowNotices } from "../api/window.ts";
import { cancellable } from "../notices/cancellable.ts";
import { NoticeHub } from "../notices/notice-hub.ts";
import { QuitSequence } from "./quit-sequence.ts";

class FakeWindow {
  readonly notices = new NoticeHub<WindowNotices>();
  readonly on = this.notices.on;
  #isDestroyed = false;

  isDestroyed = () => this.#isDestroyed;

  close(): void {
    const notice = cancellable();
    this.notices.emit("close", notice);
    if (!notice.cancelled) setImmediate(() => this.destroy());
  }

  destroy(): void {
    this.#isDestroyed = true;
    this.notices.emit("closed", undefined);
  }
}

function setUp(windowCount: number) {
  const notices = new NoticeHub<ApplicationNotices>();
  const windows = Array.from({ length: windowCount }, () => new FakeWindow());
  const log: string[] = [];
  const quit = new QuitSequence(
    notices,
    () => windows.filter((window) => !window.isDestroyed()) as unknown as ShellWindow[],
    () => log.push("end"),
  );
  for (const name of ["quit-request", "quit-pending", "final-quit"] as const) {
    notices.on(name, () => log.push(name));
  }
  windows.forEach((window, index) => {
    window.on("close", () => log.push(`close ${index}`));
    window.on("closed", () => log.push(`closed ${index}`));
  });
  return { notices, windows, log, quit };
}

const cancelOnce = () =>
  vi.fn<(notice: Cancellable) => void>().mockImplementationOnce((notice) => notice.cancel());
const WHOLE_ORDER = [
  "quit-request",
  "close 0",
  "closed 0",
  "close 1",
  "closed 1",
  "quit-pending",
  "final-quit",
  "end",
];

describe("Quitting", () => {
  it("returns at once, asks everybody in order and happens once", async () => {
    const { log, quit } = setUp(2);
    quit.start();
    quit.start();
    expect(log).toEqual([]);
    await vi.waitFor(() => expect(log).toEqual(WHOLE_ORDER));
  });

  it("closes nothing when its request is cancelled", async () => {
    const { notices, log, quit } = setUp(2);
    notices.on("quit-request", cancelOnce());
    quit.start();
    await vi.waitFor(() => expect(log).toEqual(["quit-request"]));
    log.length = 0;
    quit.start();
    await vi.waitFor(() => expect(log).toEqual(WHOLE_ORDER));
  });

  it("ends with the first window that stays open", async () => {
    const { windows, log, quit } = setUp(2);
    windows[0]!.on("close", cancelOnce());
    quit.start();
    await vi.waitFor(() => expect(log).toEqual(["quit-request", "close 0"]));
    log.length = 0;
    quit.start();
    await vi.waitFor(() => expect(log).toEqual(WHOLE_ORDER));
  });

  it("can be held back after the windows have closed, and resumes", async () => {
    const { notices, log, quit } = setUp(1);
    notices.on("quit-pending", cancelOnce());
    quit.start();
    await vi.waitFor(() => expect(log).toEqual(["quit-request", "close 0", "closed 0", "quit-pending"]));
    log.length = 0;
    quit.start();
    await vi.waitFor(() => expect(log).toEqual(["quit-request", "quit-pending", "final-quit", "end"]));
  });

  it("ends only after the last work that it was told to wait for", async () => {
    const { notices, log, quit } = setUp(0);
    const lastWork = Promise.withResolvers<void>();
    notices.on("final-quit", ({ waitFor }) => waitFor(lastWork.promise));
    quit.start();
    await vi.waitFor(() => expect(log).toContain("final-quit"));
    await new Promise(setImmediate);
    expect(log).not.toContain("end");
    lastWork.reject(new Error("failed"));
    await vi.waitFor(() => expect(log).toContain("end"));
  });

  it("starts anew when who cancelled it asks for it in the same breath", async () => {
    const { notices, log, quit } = setUp(0);
    const cancel = cancelOnce();
    notices.on("quit-request", (notice) => {
      cancel(notice);
      if (notice.cancelled) quit.start();
    });
    quit.start();
    await vi.waitFor(() =>
      expect(log).toEqual(["quit-request", "quit-request", "quit-pending", "final-quit", "end"]),
    );
  });
});
