import { existsSync, mkdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, it, vi } from "vitest";
import { SupportBundleIpcChannel } from "../../../../shared/channels/support-bundle.ts";
import type { BundleProgress } from "../../../../shared/support-bundle/support-bundle.ts";
import { RETAINED_BUNDLES_FOLDER } from "./retained-bundles.ts";
import { SupportBundleService } from "./support-bundle-service.ts";
import { PICTURE, startBundles } from "./testing/start-bundles.ts";

const { CANCEL_BUNDLE, GET_PROGRESS, READ_FILE, APPROVE_CONTENTS } = SupportBundleIpcChannel;
const PATIENCE = { timeout: 20_000 };
const REQUEST = { operationId: "help-1" };
const UNTIL_SAVED = ["started", "stage-changed choosing", "stage-changed collecting"];

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

it("makes one bundle at a time and tells each of its stages", async () => {
  const { create, events, messageBox, saved } = await startBundles();
  writeFileSync(saved, "an older bundle");
  const first = create(REQUEST);
  expect(await create()).toEqual({ outcome: "alreadyInProgress", operationId: "help-1" });
  expect(await first).toMatchObject({ outcome: "saved", operationId: "help-1", filePath: saved });
  expect(readFileSync(saved, "latin1")).toMatch(/^PK/);
  expect(messageBox).toHaveBeenCalledOnce();
  expect(events).toEqual([
    ...UNTIL_SAVED,
    "stage-changed packaging",
    "stage-changed save-dialog",
    "stage-changed saving",
    "completed",
    "created",
  ]);
});

it("leaves nothing behind when the user declines, saves nowhere, or can't save there", async () => {
  const { create, listTemporaryFiles, messageBox, save, userData } = await startBundles();
  messageBox.mockResolvedValueOnce(1);
  expect(await create()).toMatchObject({ reason: "User cancelled support bundle choice" });
  save.mockResolvedValueOnce({ canceled: true });
  expect(await create()).toMatchObject({ outcome: "cancelled", reason: "User cancelled save dialog" });
  save.mockResolvedValueOnce({ canceled: false, filePath: join(userData, "gone/help.zip") });
  expect(await create()).toMatchObject({
    outcome: "failed",
    error: "Failed to save support bundle to help.zip",
  });
  expect(listTemporaryFiles()).toEqual([]);
});

it("can be cancelled until it is saved", async () => {
  const { ask, create, events, messageBox, save } = await startBundles();
  const answer = Promise.withResolvers<number>();
  messageBox.mockReturnValueOnce(answer.promise);
  const run = create(REQUEST);
  expect(await ask(CANCEL_BUNDLE, { operationId: "another" })).toMatchObject({ status: "notFound" });
  for (const _ of [1, 2]) {
    expect(await ask(CANCEL_BUNDLE, REQUEST)).toMatchObject({ status: "cancelRequested" });
  }
  answer.resolve(0);
  expect(await run).toMatchObject({ reason: "User cancelled support bundle creation" });
  expect(events).toEqual(["started", "stage-changed choosing", "cancelling", "cancelled"]);
  expect(await ask(CANCEL_BUNDLE, REQUEST)).toMatchObject({ status: "notFound" });
  expect(save).not.toHaveBeenCalled();
});

it("gives up a stage that hangs, but never waits too long for a person", async () => {
  const { create, events, messageBox } = await startBundles();
  const hangs = vi
    .spyOn(SupportBundleService.prototype, "collectRecentLogs")
    .mockReturnValueOnce(new Promise(() => {}));
  const answer = Promise.withResolvers<number>();
  messageBox.mockReturnValueOnce(answer.promise);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const run = create(REQUEST);
  await vi.advanceTimersByTimeAsync(86_400_000);
  answer.resolve(0);
  await vi.waitFor(() => expect(hangs).toHaveBeenCalled(), PATIENCE);
  await vi.advanceTimersByTimeAsync(600_000);
  expect(await run).toMatchObject({ outcome: "timedOut", stage: "collecting" });
  expect(events).toEqual([...UNTIL_SAVED, "timed-out collecting"]);
  vi.useRealTimers();
  expect(await create()).toMatchObject({ outcome: "saved" });
});

it("shows what it has packed, and leaves out what the person keeps", async () => {
  const { ask, create, events, focused, save, unpack, writeLog } = await startBundles();
  const log = `logs/${writeLog("error-DATE.log", "a failure")}`;
  const run = create({ ...REQUEST, review: true });
  await vi.waitFor(() => expect(events).toContain("stage-changed save-dialog"), PATIENCE);
  const { stage, contents } = (await ask(GET_PROGRESS)) as unknown as BundleProgress;
  expect(stage).toBe("save-dialog");
  expect(contents?.files).toContainEqual({ name: log, sizeBytes: 9 });
  expect(contents?.missing).toContainEqual({
    name: "vault-metadata.json",
    reason: "There is no open vault that can be read",
  });
  const read = (name: string) => ask(READ_FILE, { ...REQUEST, name });
  expect(await read(log)).toEqual({ kind: "text", content: "a failure", isCut: false });
  const picture = `data:image/png;base64,${PICTURE.toString("base64")}`;
  expect(await read("screenshot.png")).toMatchObject({ kind: "picture", content: picture });
  await expect(read("../../kestrune.db")).rejects.toThrow("The support bundle has no such file");
  expect(save).not.toHaveBeenCalled();

  await ask(APPROVE_CONTENTS, { ...REQUEST, leftOut: ["screenshot.png", log] });
  expect(await run).toMatchObject({ outcome: "saved" });
  const files = unpack();
  expect([...files.keys()]).not.toContain("screenshot.png");
  expect(JSON.parse(files.get("manifest.json")!).filesIncluded).not.toContain(log);
  expect(files.has("error-summary.json")).toBe(true);
  expect(focused).toHaveBeenCalledOnce();
});

it("throws a packed bundle away when the person doesn't like it", async () => {
  const { ask, create, events, listTemporaryFiles, save } = await startBundles();
  const run = create({ ...REQUEST, review: true });
  await vi.waitFor(() => expect(events).toContain("stage-changed save-dialog"), PATIENCE);
  expect(await ask(CANCEL_BUNDLE, REQUEST)).toMatchObject({ status: "cancelRequested" });
  expect(await run).toMatchObject({ outcome: "cancelled" });
  expect(listTemporaryFiles()).toEqual([]);
  expect(save).not.toHaveBeenCalled();
});

it("fails without the folder of the logs, unless it can be made anew", async () => {
  const { create, logs } = await startBundles();
  rmSync(logs, { recursive: true });
  const service = new SupportBundleService();
  const { signal } = new AbortController();
  const outcome = await service.createBundle({ ...REQUEST, signal, onStageChange: () => {} });
  expect(outcome).toMatchObject({ outcome: "failed", error: `Logs directory does not exist: ${logs}` });
  expect(await create()).toMatchObject({ outcome: "saved" });
});

it("deletes expired bundles of earlier versions, and nothing else", async () => {
  const { userData } = await startBundles();
  const folder = join(userData, RETAINED_BUNDLES_FOLDER);
  mkdirSync(folder);
  const names = ["kestrune-support-old.zip", "kestrune-support-new.zip", "holidays.zip"];
  for (const name of names) writeFileSync(join(folder, name), "");
  for (const name of ["kestrune-support-old.zip", "holidays.zip"]) utimesSync(join(folder, name), 1, 1);
  await new SupportBundleService().cleanupExpiredRetainedBundles();
  expect(names.filter((name) => existsSync(join(folder, name)))).toEqual(names.slice(1));
});
