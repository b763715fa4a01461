/*
 * Checks the runtime by what can be seen from outside: results, bus events, logs and whether a
 * process still exists. setUp builds a runtime that spawns real processes and records their pids,
 * while isRunning asks the operating system about each. The "--behave" arguments make the server
 * misbehave in a chosen way, and `until` waits for what no promise announces. One test puts a fake
 * child in place of the process, and the last one lets a separate application own the server, so
 * that it can be killed.
 */
import { spawn } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { until } from "../../../../../tests/support/until.ts";
import type { BusEvent } from "../../../core/event-bus/bus-event.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { createLocalServerModelFactory } from "../server/create-local-server-model-factory.ts";
import { bridgeManagedRuntimeEventsToBus } from "./bridge-managed-runtime-events-to-bus.ts";
import {
  ManagedLlamaServerRuntime,
  type ManagedLlamaServerRuntimeParts,
} from "./managed-llama-server-runtime.ts";
import { spawnSidecarProcess } from "./spawn-sidecar-process.ts";
import { describeLaunch } from "./testing/describe-launch.ts";

/**
 * The given parts are spread last and so replace the defaults; with another processAdapter,
 * `spawned` stays empty.
 */
function setUp(parts: ManagedLlamaServerRuntimeParts = {}) {
  const folder = tempFolder();
  const events: BusEvent[] = [];
  const logger = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };
  const spawned: { pid: number; args: readonly string[] }[] = [];
  const processAdapter: ManagedLlamaServerRuntimeParts["processAdapter"] = {
    spawn(input) {
      const child = spawnSidecarProcess(input);
      // A spawn that fails yields a child without a pid, so such a start leaves no entry here.
      if (child.pid) spawned.push({ pid: child.pid, args: input.args });
      return child;
    },
  };
  const emitEvent = bridgeManagedRuntimeEventsToBus({ publish: (event) => void events.push(event) });
  const runtime = new ManagedLlamaServerRuntime({ logger, emitEvent, processAdapter, ...parts });
  // This runs after a failed test too, so no server outlives it. Those already gone are left out,
  // because process.kill throws for an unknown pid.
  onTestFinished(async () => {
    for (const { pid } of spawned.filter(({ pid }) => isRunning(pid))) process.kill(pid, "SIGKILL");
  });
  // It reads the events anew at each call and gives lines such as "ready: readiness-confirmed".
  const steps = () =>
    events
      .filter(({ type }) => type === "agent.runtime.lifecycle")
      .map(({ data }) => `${(data as { to: string }).to}: ${(data as { reason: string }).reason}`);
  return { folder, events, logger, spawned, runtime, steps };
}

function isRunning(pid: number): boolean {
  try {
    // Signal 0 delivers nothing and only checks that the process exists; when it doesn't, kill
    // throws.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

it("Chats are answered by a server that only we can use, until it is stopped", async () => {
  const { folder, logger, runtime, spawned, steps } = setUp();
  const input = describeLaunch(folder);
  // The second call comes while the first start is in flight, so both must get the very same
  // result object, not just an equal one.
  const [result, shared] = await Promise.all([runtime.start(input), runtime.start(input)]);
  expect(result).toMatchObject({ ok: true, auth: { mode: "bearer-token" } });
  expect(shared).toBe(result);
  // The order in which the flags are listed must not count as a different server. A ready server
  // is described in a new object, hence toEqual here.
  const flags = [...input.artifact.supportedFlags].reverse();
  const again = { ...input, artifact: { ...input.artifact, supportedFlags: flags } };
  await expect(runtime.start(again)).resolves.toEqual(result);
  expect(steps()).toEqual(["starting: startup-requested", "ready: readiness-confirmed"]);

  const reading = runtime.readEndpoint();
  if (!reading.ok) throw new Error(reading.message);
  const { baseUrl, apiKey = "", selectedModelId, providerId } = reading.endpoint;
  const model = (await createLocalServerModelFactory({ providerId, baseUrl, apiKey }))(selectedModelId);
  const prompt = [{ role: "user" as const, content: [{ type: "text" as const, text: "Hello" }] }];
  const answer = await model.doGenerate({ prompt });
  expect(answer.content).toMatchObject([{ type: "text", text: "You said: Hello" }]);
  expect((await fetch(`${baseUrl}/models`)).status).toBe(401);

  expect(spawned).toHaveLength(1);
  // The server prints its own key. The first check proves that this output was really logged,
  // without which the missing key would prove nothing.
  const seen = JSON.stringify([spawned[0]!.args, runtime.getDiagnostics(), logger.debug.mock.calls]);
  expect(seen).toContain("listening with the key [redacted]");
  expect(seen).not.toContain(apiKey);
  expect(JSON.stringify(runtime.getDiagnostics())).not.toContain("private");

  await runtime.shutdown();
  expect(isRunning(spawned[0]!.pid)).toBe(false);
  // The first two steps are those of the start, compared above.
  expect(steps().slice(2)).toEqual(["stopping: shutdown-requested", "idle: shutdown-complete"]);
  expect(runtime.getDiagnostics()).not.toHaveProperty("process");
  expect(runtime.readEndpoint()).toEqual({ ok: false, message: "managed llama-server is idle" });
});

it("Another server takes the place of the earlier one, and only the last of several that are wanted at once stays", async () => {
  const { folder, runtime, spawned } = setUp();
  // The differing model id is what makes each call ask for another server.
  const start = (selectedModelId: string) => runtime.start(describeLaunch(folder, { selectedModelId }));
  await expect(start("first")).resolves.toMatchObject({ ok: true });
  // "third" finds the start of "second" in flight and shuts it down, and "fourth" waits for that
  // shutdown. Then both look again, and the later one stops the other's start, so one result of
  // three is ok.
  const results = await Promise.all(["second", "third", "fourth"].map(start));
  expect(results.filter(({ ok }) => ok)).toHaveLength(1);
  expect(spawned.filter(({ pid }) => isRunning(pid))).toHaveLength(1);
  await runtime.shutdown();
  expect(spawned.filter(({ pid }) => isRunning(pid))).toEqual([]);
});

it("A start ends at once when the server is no longer wanted", async () => {
  const { folder, runtime, spawned, steps } = setUp();
  const start = runtime.start(describeLaunch(folder, { backendArgs: ["--behave", "load-forever"] }));
  // Without a spawned process the shutdown would have nothing to stop, and the "stopping" step
  // would be absent below.
  await until(() => spawned.length > 0);
  await runtime.shutdown();
  await expect(start).resolves.toMatchObject({ ok: false, failure: { reason: "readiness-aborted" } });
  expect(isRunning(spawned[0]!.pid)).toBe(false);
  // The failed start is recorded before "idle" because the shutdown waits for the start to settle.
  // Nothing has reached #running by then, hence the last reason.
  expect(steps()).toEqual([
    "starting: startup-requested",
    "stopping: shutdown-starting-process",
    "failed: startup-failed",
    "idle: shutdown-without-process",
  ]);
});

// Each row gives the server's behaviour, changes to the launch input, and the fields expected in
// the failure.
it.each([
  ["fail-to-load", {}, { reason: "process-exited-during-startup", exitCode: 1 }],
  ["load-forever", { readinessTimeoutMs: 800 }, { reason: "readiness-timeout", cause: /Loading model/ }],
  [
    "none",
    { verification: { ok: false, artifactId: "a", reason: "other digest" } },
    { message: /other digest/ },
  ],
  ["none", { verification: { ok: true, executablePath: "/none", sha256: "" } }, { message: /ENOENT/ }],
] as const)(
  "A start that fails says why and leaves nothing behind: %s %o",
  async (behaviour, rest, failure) => {
    const { folder, runtime, spawned } = setUp();
    const input = describeLaunch(folder, { backendArgs: ["--behave", behaviour] }, rest);
    const result = await runtime.start(input);
    // toMatchObject wouldn't apply a pattern to a string, so { cause: /Loading model/ } becomes {
    // cause: expect.stringMatching(/Loading model/) }.
    const expected = Object.entries(failure).map(([key, value]) => [
      key,
      value instanceof RegExp ? expect.stringMatching(value) : value,
    ]);
    const ids = { artifactId: "llama-cpu", modelId: "qwen3-8b" };
    expect(result).toMatchObject({ ok: false, failure: { ...Object.fromEntries(expected), ...ids } });
    expect(spawned.filter(({ pid }) => isRunning(pid))).toEqual([]);
    // The same runtime must be usable after the failure, not only a new one.
    await expect(runtime.start(describeLaunch(folder))).resolves.toMatchObject({ ok: true });
    await runtime.shutdown();
  },
);

it("A crash is reported once, and the next start makes a new server", async () => {
  const { folder, events, runtime, spawned } = setUp();
  const result = await runtime.start(describeLaunch(folder));
  if (!result.ok) throw new Error(result.failure.message);
  // Only what follows the crash is compared below. The array must match in length too, so a second
  // report would fail the test.
  events.length = 0;
  const headers = { Authorization: `Bearer ${"apiKey" in result.auth && result.auth.apiKey}` };
  // The server exits instead of answering, so a broken request is expected here.
  await fetch(new URL("/crash", result.baseUrl), { headers }).catch(() => {});
  await until(() => runtime.getDiagnostics().state === "failed");
  expect(events).toMatchObject([
    { type: "agent.runtime.lifecycle", severity: "error", data: { from: "ready", to: "failed" } },
    {
      type: "agent.runtime.sidecar.exit",
      correlationId: events[0]!.correlationId,
      data: { terminalState: "failed", failure: { reason: "process-exited-after-ready", exitCode: 7 } },
    },
  ]);
  await expect(runtime.start(describeLaunch(folder))).resolves.toMatchObject({ ok: true });
  expect(spawned).toHaveLength(2);
  await runtime.shutdown();
});

it("A server that doesn't obey is killed, together with what it has started", async () => {
  const { folder, runtime, spawned } = setUp();
  const childFile = join(folder, "child");
  const backendArgs = ["--behave", "ignore-stop", "--start-child", childFile];
  // The short limit brings the kill after 100ms rather than after the default 5 seconds.
  await runtime.start(describeLaunch(folder, { backendArgs }, { shutdownTimeoutMs: 100 }));
  await runtime.shutdown();
  expect(isRunning(spawned[0]!.pid)).toBe(false);
  // The shutdown waits for the server alone, so the end of its child has to be polled for.
  await until(() => !isRunning(Number(readFileSync(childFile, "utf8"))));
});

it("A process that outlives even that is reported, and the next shutdown tries again", async () => {
  const signals: (string | undefined)[] = [];
  let end: (end: { code: null; signal: "SIGKILL" }) => void = () => {};
  const nothing = () => () => {};
  const child = {
    pid: 1,
    onClose: nothing,
    onError: nothing,
    onStdout: nothing,
    onStderr: nothing,
    // push returns the new length, 1 for the first signal, so kill reports success although
    // nothing ends.
    kill: (signal?: string) => signals.push(signal) > 0,
    // The runtime's own listener is kept, so that the test decides when the process exits.
    onExit: (listener: typeof end) => {
      end = listener;
      return () => {};
    },
  };
  const { folder, runtime } = setUp({
    processAdapter: { spawn: () => child },
    readinessProbe: async (input) => ({
      ok: true,
      baseUrl: input.baseUrl,
      modelId: input.expectedModelId,
      advertisedModelIds: [],
      healthStatus: "ok",
      elapsedMs: 0,
    }),
  });
  await runtime.start(describeLaunch(folder, {}, { shutdownTimeoutMs: 10 }));
  // SIGTERM gets 10ms and SIGKILL another 2 seconds, yet the message names the first limit only.
  await expect(runtime.shutdown()).rejects.toThrow("did not exit within 10ms");
  expect(signals).toEqual(["SIGTERM", "SIGKILL"]);
  expect(runtime.getDiagnostics()).toMatchObject({
    state: "failed",
    lastFailure: { reason: "shutdown-timeout", lifecycleState: "stopping" },
  });
  // The retry must be under way before the exit is announced; otherwise it would find a process
  // that has already ended and have nothing to stop.
  const retry = runtime.shutdown();
  end({ code: null, signal: "SIGKILL" });
  await retry;
  expect(runtime.getDiagnostics().state).toBe("idle");
});

it("The server and what it has started end with the application, even when that is killed", async () => {
  const folder = tempFolder();
  const childFile = join(folder, "child");
  const script = join(import.meta.dirname, "testing/doomed-application.ts");
  const application = spawn(process.execPath, [script, folder, childFile], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  // The text may arrive in pieces, so it is gathered before it is searched.
  let output = "";
  application.stdout.on("data", (text) => {
    output += text;
  });
  const server = Number(await until(() => /started (\d+)/.exec(output)?.[1], 20_000));
  const child = Number(readFileSync(childFile, "utf8"));
  // Both must be seen alive first, or the wait at the end would also pass for processes that never
  // ran.
  expect([server, child].map(isRunning)).toEqual([true, true]);
  // SIGKILL leaves the application no chance to run any cleanup of its own.
  application.kill("SIGKILL");
  await until(() => !isRunning(server) && !isRunning(child));
});
