import type { CDPSession } from "puppeteer-core";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { HangWatch } from "./hang-watch.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function watch(answer: () => Promise<unknown>, answerOfBrowser = async (): Promise<unknown> => ({})) {
  const stopScript = vi.fn(async () => {});
  const reopen = vi.fn();
  const answers = {
    "Runtime.evaluate": answer,
    "Runtime.terminateExecution": stopScript,
    "Target.getTargetInfo": answerOfBrowser,
  };
  const send = (method: keyof typeof answers) => answers[method]();
  const isExcused = vi.fn(() => false);
  const logger = { ...console, error: vi.fn() };
  new HangWatch({ session: { send } as unknown as CDPSession, isExcused, reopen, logger }).start();
  return { stopScript, isExcused, reopen };
}

it("A script that never ends is stopped, unless a dialog holds up the page", async () => {
  const { stopScript, isExcused } = watch(() => new Promise(() => {}));
  isExcused.mockReturnValue(true);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(stopScript).not.toHaveBeenCalled();
  isExcused.mockReturnValue(false);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(stopScript).toHaveBeenCalledOnce();
});

it("A page that answers late is left alone", async () => {
  const { stopScript } = watch(() => new Promise((resolve) => setTimeout(resolve, 9_000)));
  await vi.advanceTimersByTimeAsync(60_000);
  expect(stopScript).not.toHaveBeenCalled();
});

it("A page is left alone while its answer lies behind a large file that it has sent", async () => {
  const fileIsRead = new Promise((resolve) => setTimeout(resolve, 30_000));
  const { stopScript } = watch(
    () => fileIsRead,
    () => fileIsRead,
  );
  await vi.advanceTimersByTimeAsync(60_000);
  expect(stopScript).not.toHaveBeenCalled();
});

it("A page is opened again once its script was stopped", async () => {
  let answer = () => {};
  const { stopScript, reopen } = watch(() => new Promise<void>((resolve) => (answer = resolve)));
  await vi.advanceTimersByTimeAsync(15_000);
  expect(stopScript).toHaveBeenCalledOnce();
  expect(reopen).not.toHaveBeenCalled();
  answer();
  await vi.advanceTimersByTimeAsync(5_000);
  expect(reopen).toHaveBeenCalledOnce();
});
