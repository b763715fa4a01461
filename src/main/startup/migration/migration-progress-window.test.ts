import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import type { Shell } from "../../../shell/api/shell.ts";
import { providePlatformShell } from "../../core/platform/platform-shell.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { MigrationProgressWindow } from "./migration-progress-window.ts";

const page = { load: async () => {}, addStyle: async () => {}, send: vi.fn() };
let onClosed: () => void;
const shellWindow = {
  page,
  show: vi.fn(),
  close: vi.fn(),
  isDestroyed: () => false,
  on: (_name: string, listener: () => void) => {
    onClosed = listener;
  },
};
const create = vi.fn(async () => shellWindow);

beforeEach(() => {
  vi.clearAllMocks();
  vi.useFakeTimers();
  onTestFinished(() => {
    vi.useRealTimers();
    providePlatformShell(undefined);
  });
});

async function openWindow(hasPage = true): Promise<MigrationProgressWindow> {
  const folder = tempFolder();
  mkdirSync(join(folder, "dist/renderer/migration"), { recursive: true });
  if (hasPage)
    writeFileSync(join(folder, "dist/renderer/migration/migration-progress.html"), "<p>Upgrading</p>");
  const application = { getAppPath: () => folder };
  providePlatformShell({ application, windows: { create } } as unknown as Shell);
  const window = new MigrationProgressWindow();
  await window.create();
  return window;
}

it("stays long enough not to flicker", async () => {
  const window = await openWindow();
  vi.advanceTimersByTime(300);
  const closing = window.destroy();
  await vi.advanceTimersByTimeAsync(499);
  expect(shellWindow.close).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  await closing;
  expect(shellWindow.close).toHaveBeenCalled();
});

it("drops its signals without a page, and once the user has closed it", async () => {
  const absent = await openWindow(false);
  absent.notifyComplete();
  expect(create).not.toHaveBeenCalled();

  const window = await openWindow();
  window.notifyError({ message: "The disk is full" });
  onClosed();
  window.notifyComplete();
  await window.destroy();
  expect(page.send.mock.calls).toEqual([["migration:error", { message: "The disk is full" }]]);
  expect(shellWindow.close).not.toHaveBeenCalled();
});
