/*
 * Checks the runner together with the real lifecycle, dialog and error classes, while the shell,
 * the logger, the progress callback and the pauses are replaced. `step` builds a step that notes
 * its id in `begun` whenever it is run, and `run` drives a runner to its end and hands back its
 * events and its error as values. The tests then compare these with the recorded calls. Mocks,
 * `begun` and the shell are set up afresh before each test.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { Shell } from "../../../shell/api/shell.ts";
import { providePlatformShell } from "../../core/platform/platform-shell.ts";
import type { StartupContext } from "./startup-context.ts";
import type { StartupStep, StartupStepConfig } from "./startup-step.ts";
import { type StepEvent, StepLifecycle } from "./step-lifecycle.ts";
import { type PipelineRunnerOptions, UnifiedPipelineRunner } from "./unified-pipeline-runner.ts";

// The pauses between attempts.
vi.mock("node:timers/promises", () => ({ setTimeout: async () => {} }));

const logger = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };
const messageBox = vi.fn<(options: { title: string }) => Promise<number>>();
const quit = vi.fn();
const onProgress = vi.fn();

/**
 * One entry for each attempt, not for each step, so retries show up as repeated ids.
 */
let begun: string[];

beforeEach(() => {
  vi.clearAllMocks();
  begun = [];
  // 2 is "Quit" in the fatal dialog. It is set each time because clearing a mock keeps its
  // implementation, such as the rejection that one test below installs.
  messageBox.mockResolvedValue(2);
  providePlatformShell({ application: { quit }, dialogs: { messageBox } } as unknown as Shell);
});
afterEach(() => providePlatformShell(undefined));

function step(id: string, config: Partial<StartupStepConfig>, work: () => unknown = () => {}): StartupStep {
  // Each step gets a class of its own because the runner reads `config` from the step's
  // constructor.
  return new (class {
    static readonly config = { displayName: `Step ${id}`, ...config };
    readonly id = id;
    async run(): Promise<void> {
      // Noted before the work, so that steps which fail or hang count as begun too.
      begun.push(id);
      await work();
    }
  })();
}

const fail = (message: string) => () => {
  throw new Error(message);
};
const never = () => new Promise(() => {});
/** Everything has happened that waits for nothing. */
const settled = () => new Promise((resolve) => setImmediate(resolve));

async function run(steps: StartupStep[], options?: Partial<PipelineRunnerOptions>) {
  const lifecycle = new StepLifecycle();
  const events: StepEvent[] = [];
  lifecycle.subscribe((event) => events.push(event));
  const runner = new UnifiedPipelineRunner(steps, logger, undefined, { onProgress, ...options });
  // Turns a rejection into a value; after a run that succeeds, `error` is undefined.
  const error = await runner.run({ lifecycle } as unknown as StartupContext).catch((failure) => failure);
  return { runner, events, error };
}

describe("UnifiedPipelineRunner", () => {
  it("runs steps in the order of their list, and tells how far it is by their weight", async () => {
    const { runner, events } = await run([
      step("core", { dependencies: ["links"], weight: 3 }),
      step("links", {}),
    ]);
    expect(begun).toEqual(["core", "links"]);
    // The weights are 3 and the default 1: 3 of 4 makes 75, 4 of 4 makes 100.
    expect(onProgress.mock.calls).toEqual([
      ["Step core", 75],
      ["Step links", 100],
    ]);
    expect(runner.getCompletedSteps()).toEqual(new Set(["core", "links"]));
    expect(events.map(({ type, stepId }) => `${type} ${stepId}`)).toEqual([
      "step:start core",
      "step:success core",
      "step:start links",
      "step:success links",
    ]);
  });

  it("refuses steps that wait for each other before any of them runs", () => {
    const steps = [step("a", { dependencies: ["b"] }), step("b", { dependencies: ["a"] })];
    expect(() => new UnifiedPipelineRunner(steps, logger)).toThrow("Cyclic dependency detected: a -> b -> a");
  });

  it.each([
    { severity: "fatal", dialog: "Startup Failed", goesOn: false },
    { severity: "recoverable", dialog: undefined, goesOn: false },
    { severity: "degraded", dialog: "Limited Functionality", goesOn: true },
    { severity: "ignorable", dialog: undefined, goesOn: true },
  ] as const)(
    "does with a failure what its severity says: $severity",
    async ({ severity, dialog, goesOn }) => {
      const { error } = await run([step("first", { severity }, fail("broken")), step("second", {})]);
      expect(begun).toEqual(goesOn ? ["first", "second"] : ["first"]);
      expect(messageBox.mock.calls.map(([{ title }]) => title)).toEqual(dialog ? [dialog] : []);
      // A halting failure is thrown before progress is reported, while a failure that is passed
      // over still counts as a step done.
      expect(onProgress).toHaveBeenCalledTimes(goesOn ? 2 : 0);
      if (goesOn) expect(error).toBeUndefined();
      else {
        // "broken" holds none of the words the runner looks for, so the general text is used.
        const userMessage = 'The "first" step failed: broken';
        expect(error).toMatchObject({ name: "StartupError", stepId: "first", severity, userMessage });
      }
    },
  );

  it("goes on after any failure when told not to halt", async () => {
    const { error } = await run([step("first", { severity: "recoverable" }, fail("broken"))], {
      failurePolicy: "continue",
    });
    expect(error).toBeUndefined();
    // A recoverable failure isn't marked as completed even when the run goes on, so the percentage
    // stays 0 and the default label is shown.
    expect(onProgress).toHaveBeenCalledExactlyOnceWith("Initializing...", 0);
  });

  it("keeps the step's failure when it can't be shown", async () => {
    messageBox.mockRejectedValue(new Error("no window"));
    const { error } = await run([step("first", {}, fail("broken"))]);
    expect(error).toMatchObject({ message: "broken" });
  });

  // Each message holds the word of just one branch, in upper or lower case, as the search ignores
  // case.
  it.each([
    [
      "SQLITE_CANTOPEN: unable to open",
      "Database operation failed. The application may need to be restarted.",
    ],
    ["Connection timeout", "An operation took too long to complete. Please check your system resources."],
    ["EACCES: denied", "Permission denied. Please check file permissions or run as administrator."],
    ["ENOENT: no such file", "A required file or directory was not found."],
  ])("explains %j", async (message, userMessage) => {
    const { error } = await run([step("first", {}, fail(message))]);
    expect(error).toMatchObject({ message, userMessage });
  });

  it.each([
    { maxRetries: 1, attempts: 2 },
    { maxRetries: 3, attempts: 3 },
  ])("tries $attempts times with $maxRetries retries", async ({ maxRetries, attempts }) => {
    const { error } = await run([step("disk", { retryable: true, maxRetries }, fail("busy"))]);
    expect(error).toMatchObject({ message: "busy", canRetry: true, maxRetries });
    expect(begun).toHaveLength(attempts);
    // The warning comes after the last failure as well, so there are as many warnings as attempts,
    // counted from 1.
    expect(logger.warn.mock.calls.map(([, details]) => details.attempt)).toEqual(
      Array.from({ length: attempts }, (_, index) => index + 1),
    );
  });

  it("gives up on an attempt that takes too long", async () => {
    // Hangs on the first call and returns at once on the second, so the retry succeeds.
    const hangingOnce = vi.fn().mockImplementationOnce(never);
    const patient = await run([step("slow", { timeoutMs: 5, retryable: true, maxRetries: 1 }, hangingOnce)]);
    expect(patient.error).toBeUndefined();
    const { error } = await run([step("slow", { timeoutMs: 5 }, never)]);
    expect(error).toMatchObject({ message: 'Step "slow" timed out after 5ms', severity: "fatal" });
  });

  it("runs what needs nothing of each other side by side, but not too much at once", async () => {
    // One gate for each step lets the test decide when that step ends.
    const gates = new Map("abcde".split("").map((id) => [id, Promise.withResolvers<void>()]));
    const steps = [...gates].map(([id, { promise }]) => step(id, {}, () => promise));
    const finished = run(steps, { parallelExecution: true });
    await settled();
    // The default limit is 4, so "e" has to wait until one of the others is done.
    expect(begun).toEqual(["a", "b", "c", "d"]);
    gates.get("c")!.resolve();
    await settled();
    expect(begun).toEqual(["a", "b", "c", "d", "e"]);
    for (const { resolve } of gates.values()) resolve();
    expect((await finished).error).toBeUndefined();
    // Progress is told once for each level, and five steps without dependencies form a single
    // level. The label is that of the last one in the list.
    expect(onProgress).toHaveBeenCalledExactlyOnceWith("Step e", 100);
  });

  it("starts nothing more after a halting failure, but waits for what is under way", async () => {
    const { promise, resolve } = Promise.withResolvers<void>();
    // With two places, "a" and "b" begin, "c" still waits when "a" fails, and "later" belongs to
    // the next level.
    const steps = [
      step("a", {}, fail("broken")),
      step("b", {}, () => promise),
      step("c", {}),
      step("later", { dependencies: ["c"] }),
    ];
    let isOver = false;
    const finished = run(steps, { parallelExecution: true, maxConcurrency: 2 }).finally(() => {
      isOver = true;
    });
    await settled();
    // "b" is still under way and holds up the end of its level, though "a" has already failed.
    expect(isOver).toBe(false);
    resolve();
    const { error, runner } = await finished;
    expect(error).toMatchObject({ stepId: "a" });
    expect(begun).toEqual(["a", "b"]);
    expect(runner.getCompletedSteps()).toEqual(new Set(["b"]));
  });

  it("comes to a stand when it is told to stop, whatever the step under way does", async () => {
    const { promise: broken, reject } = Promise.withResolvers<void>();
    const steps = [
      step("first", { severity: "fatal", retryable: true, maxRetries: 3 }, () => broken),
      step("second", {}),
    ];
    const runner = new UnifiedPipelineRunner(steps, logger);
    const onEnd = vi.fn();
    // Not awaited, because a stopped run never settles. It gets as far as the first step before
    // `stop` is called on the next line.
    void runner.run({ lifecycle: new StepLifecycle() } as unknown as StartupContext).then(onEnd, onEnd);
    const stopped = runner.stop();
    // Fails after the stop, as a step would whose resources are closed under it. Neither a retry
    // nor a dialog may follow.
    reject(new Error("The database is closed"));
    await stopped;
    await settled();
    expect(begun).toEqual(["first"]);
    expect(messageBox).not.toHaveBeenCalled();
    expect(onEnd).not.toHaveBeenCalled();
  });
});
