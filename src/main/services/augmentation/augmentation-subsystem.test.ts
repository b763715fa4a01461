/*
 * Drives the augmentation subsystem from import to result, over vaults whose folders are on disk.
 * A test sets a hook of `NotesRunner`, imports notes into a datastore, and reads the outcome from
 * the job list, from `runner.derived` and from the consumers that still wait for an import. The
 * work runs in the background, so most expectations poll until they hold. Calling `start` again
 * after a shutdown plays the next start of the application over the same data. A hook has to be in
 * place before the import that is to meet it, and replaced before the work may run freely.
 */
import { existsSync, mkdirSync, readdirSync, renameSync, rmdirSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { AugmentationEventType, AugmentationIpcChannel } from "../../../../shared/channels/augmentation.ts";
import { RateLimitError } from "../../core/errors/rate-limit-error.ts";
import { NotesRunner } from "./testing/notes-operation.ts";
import { OTHER_VAULT, openVaults, VAULT } from "./testing/open-vaults.ts";

/**
 * Taken from the return type of `openVaults`, so that it follows that helper without being kept in
 * step by hand.
 */
type Started = Awaited<ReturnType<Awaited<ReturnType<typeof openVaults>>["start"]>>;

/** Waits until the jobs, oldest first, have these states. */
const waitForJobs = ({ listJobs }: Started, ...statuses: string[]) =>
  vi.waitFor(async () => expect((await listJobs()).map(({ status }) => status)).toEqual(statuses), 10_000);

/** Has the runner stop before a note until it is released, or until its job is aborted. */
function holdUp(runner: NotesRunner, held: string) {
  // The two promises work in opposite directions: the runner settles `reached` to tell the test
  // that it stands before the note, and the test settles `release` to let it go on.
  const reached = Promise.withResolvers<void>();
  const release = Promise.withResolvers<void>();
  runner.beforeNote = async (note, signal) => {
    // Other notes pass at once. With "b" held among "a", "b" and "c", the job stops when "a" is
    // derived and the other two are not.
    if (note !== held) return;
    reached.resolve();
    // Without this way out, a shutdown or a cancellation would wait for a hook that the test never
    // releases.
    const aborted = new Promise((resolve) => signal.addEventListener("abort", resolve));
    await Promise.race([release.promise, aborted]);
    // Tells the two ends of the race apart: after a release this does nothing and the note is
    // derived, after an abort it throws and the note is not.
    signal.throwIfAborted();
  };
  return { reached: reached.promise, release: release.resolve };
}

it("derives data from each import, tells of it, and leaves nothing of its work behind", async () => {
  const runner = new NotesRunner();
  const { start, importNotes, addDatastore, dataPath, eventBus } = await openVaults(runner);
  const events: string[] = [];
  eventBus.subscribe(({ type }) => void (type.startsWith("augmentation:job") && events.push(type)));
  addDatastore("letters");
  const started = await start();
  const { tempDbPath } = importNotes("letters", ["a", "b"]);
  await waitForJobs(started, "completed");
  expect(runner.derived).toEqual(["a", "b"]);
  // The database of the import may outlive the completed state of the job for a moment, so its
  // removal is polled for as well.
  await vi.waitFor(() => expect(existsSync(tempDbPath)).toBe(false), 10_000);
  await vi.waitFor(() => expect(readdirSync(join(dataPath, "augmentation"))).toEqual([]), 10_000);
  const { JOB_CREATED, JOB_PROGRESS, JOB_COMPLETED } = AugmentationEventType;
  // Two notes give two progress events, between one creation and one completion.
  expect(events).toEqual([JOB_CREATED, JOB_PROGRESS, JOB_PROGRESS, JOB_COMPLETED]);

  // An import without notes is used up without a job: nobody waits for it any more, and the list
  // still has only the job from before.
  importNotes("letters", []);
  await vi.waitFor(() => expect(started.tempDbs.listWaitingConsumers(VAULT)).toEqual([]), 10_000);
  await waitForJobs(started, "completed");
});

it("goes on with a job where it was when the application closed or another vault was opened", async () => {
  const runner = new NotesRunner();
  const { start, importNotes, addDatastore, openVault } = await openVaults(runner);
  addDatastore("letters");
  const first = await start();
  let pause = holdUp(runner, "b");
  importNotes("letters", ["a", "b", "c"]);
  // From here on "a" is derived and "b" is not, so the shutdown cuts the job off in its middle.
  await pause.reached;
  await first.subsystem.shutdown();

  const second = await start();
  const [job] = await second.listJobs();
  expect(job).toMatchObject({ status: "pending_resume" });
  pause = holdUp(runner, "c");
  await second.ask(AugmentationIpcChannel.RESUME_JOB, { jobId: job!.jobId });
  await pause.reached;
  // The job now stands before "c". Opening another vault interrupts it, and the list, which covers
  // the active vault, becomes empty.
  openVault(OTHER_VAULT);
  await vi.waitFor(async () => expect(await second.listJobs()).toEqual([]), 10_000);

  openVault(VAULT);
  await waitForJobs(second, "pending_resume");
  runner.beforeNote = () => {};
  await second.ask(AugmentationIpcChannel.RESUME_JOB, { jobId: job!.jobId });
  await waitForJobs(second, "completed");
  // Each note is there once, so neither interruption made the job repeat a note that was done.
  expect(runner.derived).toEqual(["a", "b", "c"]);
});

it("keeps the jobs of a vault until its folder is back, and writes nothing into the empty one in its place", async () => {
  const runner = new NotesRunner();
  const { start, importNotes, addDatastore, dataPath } = await openVaults(runner);
  addDatastore("letters");
  const first = await start();
  const pause = holdUp(runner, "b");
  importNotes("letters", ["a", "b"]);
  await pause.reached;
  await first.subsystem.shutdown();
  runner.beforeNote = () => {};
  // The second start finds a folder at the usual path, but nothing of the vault in it.
  renameSync(dataPath, `${dataPath}, locked`);
  mkdirSync(dataPath);

  // Only timeouts are faked, and they also advance with real time. Polling goes on as usual, while
  // the test can still jump ahead by a minute.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"], shouldAdvanceTime: true });
  // Registered at once, so that the real timers come back even when an expectation below fails.
  onTestFinished(() => void vi.useRealTimers());
  const second = await start();
  const [job] = await second.listJobs();
  await second.ask(AugmentationIpcChannel.RESUME_JOB, { jobId: job!.jobId });
  addDatastore("diary");
  importNotes("diary", ["c"]);
  // The new import can't be worked on yet and is remembered as a waiting consumer. The job from
  // before, though asked to resume, stays `pending_resume`.
  await vi.waitFor(() => expect(second.tempDbs.listWaitingConsumers(VAULT)).toHaveLength(1), 10_000);
  await waitForJobs(second, "pending_resume");
  expect(readdirSync(dataPath)).toEqual([]);

  // `rmdirSync` removes only an empty folder, so it would fail too if something had been written
  // there.
  rmdirSync(dataPath);
  renameSync(`${dataPath}, locked`, dataPath);
  // Nothing tells the subsystem that the folder is back; it has to find out by its own timers.
  // After the first jump the waiting import is taken up, after the second both jobs end.
  await vi.advanceTimersByTimeAsync(60_000);
  await vi.waitFor(() => expect(second.tempDbs.listWaitingConsumers(VAULT)).toEqual([]), 10_000);
  await vi.advanceTimersByTimeAsync(15_000);
  await waitForJobs(second, "completed", "completed");
  expect(runner.derived).toEqual(["a", "b", "c"]);
});

it("derives later what an import into another vault has brought", async () => {
  const runner = new NotesRunner();
  const { start, importNotes, addDatastore, openVault } = await openVaults(runner);
  addDatastore("letters", OTHER_VAULT);
  const started = await start();
  importNotes("letters", ["a"], OTHER_VAULT);
  // The import is recorded for a vault that isn't open, and stays waiting until that vault is
  // opened below.
  await vi.waitFor(() => expect(started.tempDbs.listWaitingConsumers(OTHER_VAULT)).toHaveLength(1), 10_000);
  expect(runner.derived).toEqual([]);
  openVault(OTHER_VAULT);
  await waitForJobs(started, "completed");
  expect(runner.derived).toEqual(["a"]);
});

it("takes the imports of a datastore in their order, one after the other", async () => {
  const runner = new NotesRunner();
  const { start, importNotes, addDatastore } = await openVaults(runner);
  addDatastore("letters");
  const started = await start();
  const pause = holdUp(runner, "old");
  importNotes("letters", ["old"]);
  await pause.reached;
  importNotes("letters", ["newer"]);
  importNotes("letters", ["newest"]);
  // Two, not three: the import whose job is running no longer counts as waiting.
  await vi.waitFor(() => expect(started.tempDbs.listWaitingConsumers(VAULT)).toHaveLength(2), 10_000);
  pause.release();
  await waitForJobs(started, "completed", "completed", "completed");
  expect(runner.derived).toEqual(["old", "newer", "newest"]);
});

it("lists the work of an import anew when it was cut off before the list was complete", async () => {
  const runner = new NotesRunner();
  const { start, importNotes, addDatastore } = await openVaults(runner);
  addDatastore("letters");
  const first = await start();
  const listing = Promise.withResolvers<void>();
  // This listing never ends by itself. Only the abort at shutdown rejects it, so the job is cut
  // off before it knows its notes.
  runner.beforeListing = (_, signal) => {
    listing.resolve();
    return new Promise((_resolve, reject) => signal.addEventListener("abort", () => reject(signal.reason)));
  };
  importNotes("letters", ["a", "b"]);
  await listing.promise;
  const [cutOff] = await first.listJobs();
  await first.subsystem.shutdown();

  runner.beforeListing = () => {};
  const second = await start();
  await waitForJobs(second, "completed");
  // The same id shows that the job was taken up again and not replaced. Unlike a job cut off
  // between two notes, it needed no request to resume.
  expect(await second.listJobs()).toMatchObject([{ jobId: cutOff!.jobId }]);
  expect(runner.derived).toEqual(["a", "b"]);
});

it("derives nothing more from a datastore that is deleted", async () => {
  const runner = new NotesRunner();
  const { start, importNotes, addDatastore, dataPath } = await openVaults(runner);
  addDatastore("letters");
  const { subsystem, tempDbs, ...started } = await start();
  const { reached } = holdUp(runner, "b");
  importNotes("letters", ["a", "b"]);
  await reached;
  const { tempDbPath } = importNotes("letters", ["c"]);
  await vi.waitFor(() => expect(tempDbs.listWaitingConsumers(VAULT)).toHaveLength(1), 10_000);
  // Counts the running job alone. The import of "c" had no job yet and is simply forgotten.
  expect(await subsystem.cancelJobsForDatastore(VAULT, "letters")).toEqual({ cancelled: 1 });
  await waitForJobs({ subsystem, tempDbs, ...started }, "cancelled");
  expect(runner.derived).toEqual(["a"]);
  // Checked without polling: once the job shows as cancelled, the database of the waiting import
  // has to be gone already.
  expect(existsSync(tempDbPath)).toBe(false);
  expect(readdirSync(join(dataPath, "augmentation"))).toEqual([]);
});

it("stops whoever reads an import before that goes with its datastore", async () => {
  const runner = new NotesRunner();
  const { start, importNotes, addDatastore } = await openVaults(runner);
  addDatastore("letters");
  const { subsystem } = await start();
  const listing = Promise.withResolvers<AbortSignal>();
  runner.beforeListing = (_, signal) => {
    listing.resolve(signal);
    return new Promise((_resolve, reject) => signal.addEventListener("abort", () => reject(signal.reason)));
  };
  const { tempDbPath } = importNotes("letters", ["a"]);
  const signal = await listing.promise;
  // Looks at the file in the very moment of the abort. The expected pair, true and then false,
  // proves the order: first the reader is stopped, then the database is deleted.
  const wasThere = new Promise((resolve) =>
    signal.addEventListener("abort", () => resolve(existsSync(tempDbPath))),
  );
  await subsystem.cancelJobsForDatastore(VAULT, "letters");
  expect([await wasThere, existsSync(tempDbPath)]).toEqual([true, false]);
});

it("keeps a job paused that the user has paused, also after a restart", async () => {
  const runner = new NotesRunner();
  const { start, importNotes, addDatastore } = await openVaults(runner);
  addDatastore("letters");
  const first = await start();
  const { reached } = holdUp(runner, "b");
  importNotes("letters", ["a", "b"]);
  await reached;
  const [{ jobId } = { jobId: "" }] = await first.listJobs();
  expect(await first.ask(AugmentationIpcChannel.PAUSE_JOB, { jobId })).toEqual({ success: true, jobId });
  expect(await first.listJobs()).toMatchObject([{ status: "paused", pauseReason: "user_pause" }]);
  // A job that is paused already can't be paused again, and the answer says so instead of failing.
  expect(await first.ask(AugmentationIpcChannel.PAUSE_JOB, { jobId })).toEqual({ success: false, jobId });
  await first.subsystem.shutdown();

  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const second = await start();
  // One hour in milliseconds. No timer of the subsystem may resume the job in that time.
  await vi.advanceTimersByTimeAsync(3_600_000);
  vi.useRealTimers();
  // The restart changes the status from `paused` to `pending_resume`, but the reason is kept, and
  // with it the user's decision.
  expect(await second.listJobs()).toMatchObject([{ status: "pending_resume", pauseReason: "user_pause" }]);
  runner.beforeNote = () => {};
  expect(await second.ask(AugmentationIpcChannel.RESUME_JOB, { jobId })).toEqual({ success: true, jobId });
  await waitForJobs(second, "completed");
  expect(runner.derived).toEqual(["a", "b"]);
});

it("goes on by itself each time that a service has asked it to wait", async () => {
  const runner = new NotesRunner();
  const { start, importNotes, addDatastore } = await openVaults(runner);
  addDatastore("letters");
  const started = await start();
  let refusals = 2;
  runner.beforeNote = () => {
    // Compares before it counts down: the hook throws at 2 and at 1 and passes at 0, so the third
    // attempt derives the note. Nobody asks for a resume in between.
    if (refusals-- > 0) throw new RateLimitError("Too many requests", 20);
  };
  importNotes("letters", ["a"]);
  await waitForJobs(started, "completed");
  expect(runner.derived).toEqual(["a"]);
});

it("runs two jobs at once, and the others as these end", async () => {
  const runner = new NotesRunner();
  const { start, importNotes, addDatastore } = await openVaults(runner);
  const started = await start();
  const pause = holdUp(runner, "first of letters");
  for (const guid of ["letters", "bills", "notes", "photos"]) addDatastore(guid);
  let running = 0;
  let most = 0;
  // Keeps the hook that `holdUp` has set, so that the one below can count around it.
  const { beforeNote } = runner;
  runner.beforeNote = async (note, signal) => {
    running += 1;
    most = Math.max(most, running);
    await beforeNote(note, signal);
    running -= 1;
  };
  importNotes("letters", ["first of letters"]);
  await pause.reached;
  for (const guid of ["bills", "notes", "photos"]) importNotes(guid, [`first of ${guid}`]);
  // "letters" holds one of the two places, so the other three jobs have to share the second one.
  await waitForJobs(started, "running", "completed", "completed", "completed");
  pause.release();
  await waitForJobs(started, "completed", "completed", "completed", "completed");
  // The held job counts as one throughout, and the others add at most one at a time: 1 + 1 = 2.
  expect(most).toBe(2);
});

it("keeps embedding away from a vault that changes to another model", async () => {
  const runner = new NotesRunner();
  const { start, importNotes, addDatastore } = await openVaults(runner);
  addDatastore("letters");
  const started = await start();
  const { subsystem, tempDbs } = started;
  const pause = holdUp(runner, "a");
  importNotes("letters", ["a"]);
  await pause.reached;
  expect(subsystem.hasActiveEmbeddingJob()).toBe(true);
  await expect(subsystem.acquireSwitchLock(VAULT, 50)).rejects.toThrow(
    `acquireSwitchLock timeout: embedding job still active for vault ${VAULT} after 50ms`,
  );
  // An attempt that ran out of time leaves no lock behind, otherwise the vault would be closed to
  // embedding for good.
  expect(subsystem.isSwitchInProgress(VAULT)).toBe(false);

  // Not awaited yet, because it can only resolve once the held job has ended, which the next line
  // allows.
  const acquired = subsystem.acquireSwitchLock(VAULT);
  pause.release();
  await acquired;
  importNotes("letters", ["b"]);
  // Under the lock the import is kept waiting. Releasing the lock is enough to have it derived,
  // without another import or request.
  await vi.waitFor(() => expect(tempDbs.listWaitingConsumers(VAULT)).toHaveLength(1), 10_000);
  expect(runner.derived).toEqual(["a"]);
  subsystem.releaseSwitchLock(VAULT);
  await waitForJobs(started, "completed", "completed");
  expect(runner.derived).toEqual(["a", "b"]);
});
