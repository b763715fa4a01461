/*
 * Runs real worker threads from scripts that the tests write below a temporary application folder.
 * One script sends a list of questions through its port and posts all the replies as its result;
 * the others end without a message. The facade and the scripts' folder have to be there before the
 * first test, since runWorkerThread finds scripts through them.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, expect, it, vi } from "vitest";
import { FakeWindow } from "../testing/fake-window.ts";
import { initializeTempFacade } from "../testing/initialize-temp-facade.ts";
import { runWorkerThread } from "./run-worker-thread.ts";

const appPath = mkdtempSync(join(tmpdir(), "kestrune-app-"));
const userData = await initializeTempFacade(appPath);
mkdirSync(join(appPath, "src/workers"), { recursive: true });
afterAll(() => rmSync(appPath, { recursive: true }));

beforeEach(() => {
  // Keeps the output of the runs, some of which fail on purpose, out of the test report.
  vi.spyOn(console, "log").mockReturnValue();
  vi.spyOn(console, "error").mockReturnValue();
});

/** Asks the main part for everything in its data, and answers with the replies by their requests' ids. */
const ASKING = `
  const { parentPort } = require("node:worker_threads");
  parentPort.once("message", ({ data: { port, workerData } }) => {
    const replies = {};
    port.on("message", ({ data: { requestId, ...reply } }) => {
      replies[requestId] = reply;
      if (Object.keys(replies).length < workerData.questions.length) return;
      parentPort.postMessage(replies);
      port.close();
    });
    workerData.questions.forEach(([methodName, params], requestId) =>
      port.postMessage({ type: "fetchFromMain", data: { requestId, methodName, params } }));
  });`;

it("answers what a worker asks, and goes on after a question that has no answer", async () => {
  writeFileSync(join(appPath, "src/workers/asking.ts"), ASKING);
  // Records what is sent to its page, so the toast can be checked after the run.
  const window = new FakeWindow({});
  globalThis.mainWindowGlobal = window;
  // A question's place in the list is its request id, hence the keys 0 to 6 in the expected
  // replies.
  const questions = [
    ["getCommonPath", { type: "database" }],
    ["getCommonPath", { type: "cellar" }],
    ["getFileFolderItem", { path: userData }],
    ["getFileFolderItem", null],
    ["updateToastMessage", { toastId: 7, message: "Half done", progress: 50 }],
    ["consoleLog", "anything"],
    ["openCellar"],
  ];
  const replies = await runWorkerThread("asking", { workerData: { questions } });
  // Reset before the checks, so that a failing one can't leave the fake window behind.
  globalThis.mainWindowGlobal = undefined;
  const failure = (message: string) => ({
    type: "error",
    error: expect.objectContaining({ message: expect.stringContaining(message) }),
  });
  // Questions 1, 3 and 6 fail, yet those after them still get their replies. 4 and 5 succeed with
  // no value.
  expect(replies).toMatchObject({
    0: { type: "result", result: join(userData, "config/database") },
    1: failure('Unknown "type" => "cellar"'),
    2: { type: "result", result: { isDirectory: true } },
    3: failure("Invalid request"),
    4: { type: "result" },
    5: { type: "result" },
    6: failure('Unknown "fetchMethod" => "openCellar"'),
  });
  const payload = { id: 7, message: "Half done", progress: 50 };
  expect(window.page.sent).toEqual([{ channel: "toast-update", payload }]);
});

// Three ways to end without a message: a non-zero exit code, an uncaught error, and an empty
// script that simply finishes with code 0.
it.each([
  ["process.exit(1)", "Worker stopped with exit code 1"],
  ["throw new Error('No ladder')", "No ladder"],
  ["", "Worker ended without a result"],
])("fails with the worker: %s", async (script, reason) => {
  // Here the name is passed with its ending, above without; both have to find the script.
  writeFileSync(join(appPath, "src/workers/failing.ts"), script);
  await expect(runWorkerThread("failing.ts")).rejects.toThrow(reason);
});
