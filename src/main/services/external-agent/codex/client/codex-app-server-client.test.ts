/*
 * Runs the client against a real child process from `installCodex`, which is told what to do by
 * steps written as JSON into the text of a turn. What the program sends back is collected in
 * `told`, in order of arrival, and `said` picks message deltas out of it and parses them. Answers
 * and ends arrive in their own time, so the tests poll with `until` or await a rejection before
 * they compare.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { until } from "../../../../../../tests/support/until.ts";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { type CodexStep, installCodex } from "../testing/install-codex.ts";
import {
  CodexAppServerClient,
  type CodexAppServerClientOptions,
  type CodexNotification,
} from "./codex-app-server-client.ts";

function startClient(options: Partial<CodexAppServerClientOptions> = {}) {
  const folder = tempFolder();
  const client = new CodexAppServerClient({
    executablePath: installCodex(folder),
    cwd: folder,
    env: { PATH: "/bin", ONLY: "this" },
    ...options,
  });
  // A test may have stopped the client already; `stop` does nothing when no child is held.
  onTestFinished(() => client.stop());
  const told: CodexNotification[] = [];
  client.onNotification((notification) => told.push(notification));
  client.start();
  const perform = (...steps: CodexStep[]) =>
    client.startTurn({ input: [{ type: "text", text: JSON.stringify(steps) }] });
  // The index counts message deltas only, not other notifications. Until that delta has arrived
  // the callback gives undefined, which keeps `until` waiting.
  const said = (index = 0) =>
    until(() => {
      const deltas = told.filter(({ method }) => method === "item/agentMessage/delta");
      const params = deltas[index]?.params as { delta: string } | undefined;
      return params && JSON.parse(params.delta);
    });
  return { client, folder, perform, said, told };
}

const isRunning = (pid: number) => {
  try {
    // Signal 0 delivers nothing and only checks that the process exists; for one that is gone,
    // `kill` throws.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};

it("introduces the application to a program that gets nothing but what it is given", async () => {
  const { client, folder, perform, said } = startClient({ appServerArgs: ["-c", "a=1"] });
  await client.initialize();
  await perform(["describe yourself"]);
  const { cwd, env, args, received } = await said();
  expect([cwd, args]).toEqual([folder, ["app-server", "-c", "a=1"]]);
  expect(env).toMatchObject({ ONLY: "this" });
  // PWD is let through although the test doesn't set it; any other name would mean that the
  // application's own environment leaked in.
  expect(Object.keys(env).filter((name) => !["PATH", "ONLY", "PWD"].includes(name))).toEqual([]);
  const clientInfo = { name: "kestrune", title: "Kestrune", version: "0.1.0" };
  expect(received.slice(0, 2)).toEqual([
    { method: "initialize", id: 1, params: { clientInfo, capabilities: { experimentalApi: false } } },
    { method: "initialized", params: {} },
  ]);

  // `stop` lets go of the child at once, so `listModels` fails before it takes an id. `initialize`
  // had 1 and the first turn 2; the counter goes on over the restart, so the new program first
  // reads 3.
  client.stop();
  await expect(client.listModels()).rejects.toThrow("codex app-server client has not been started");
  client.start();
  await perform(["describe yourself"]);
  expect((await said(1)).received[0].id).toBe(3);
});

it("reads lines whatever they hold", async () => {
  const { client, perform, told } = startClient();
  // Unicode counts these two characters as line separators, but JSON allows them unescaped within
  // a string. Splitting at them would tear the message apart.
  const separators = "one\u2028two\u2029three";
  // Of these lines only `{broken` may bring a warning. `7` and `null` parse but are no records,
  // the answer with the id "3" belongs to no request, and `{"other":1}` has neither id nor method.
  await perform(
    ...([" ", "7", "null", "{broken", '{"id":"3","result":1}', '{"other":1}'] as const).map(
      (line) => ["write", line] as const,
    ),
    ["tell", "news", { separators }],
  );
  await until(() => told.length >= 2);
  expect(told).toEqual([
    { method: "warning", params: { message: "Malformed codex app-server JSON line ignored" } },
    { method: "news", params: { separators } },
  ]);
  await expect(client.request("unknown", {})).rejects.toThrow("No unknown");
});

it("answers what the program asks", async () => {
  const { client, perform, said } = startClient();
  const error = { code: -32603, message: "No handler for codex server request: any" };
  // No handler is set yet, so the client itself has to answer with an error instead of leaving the
  // program waiting.
  await perform(["ask", "any"]);
  expect(await said()).toEqual({ id: 0, error });
  client.onServerRequest(async ({ params }) => {
    if (params === "bad") throw new Error("No");
    return { params };
  });
  await perform(["ask", "any", 1], ["ask", "any", "bad"]);
  expect(await said(1)).toEqual({ id: 1, result: { params: 1 } });
  expect(await said(2)).toEqual({ id: 2, error: { ...error, message: "No" } });
});

it("waits for an answer only so long", async () => {
  const { client } = startClient({ requestTimeoutMs: 50 });
  await expect(client.request("test/silence", {})).rejects.toThrow(
    "codex app-server request timed out: test/silence",
  );
});

it("fails what was asked of a program that is gone, and writes to it in peace", async () => {
  const { client, perform } = startClient();
  const onEnd = vi.fn();
  client.onEnd(onEnd);
  const unanswered = client.request("test/silence", {});
  const reason = "codex app-server exited with code 2";
  // The rejection is awaited together with the step that causes it, so it has a handler by the
  // time it comes.
  await Promise.all([expect(unanswered).rejects.toThrow(reason), perform(["exit", 2])]);
  await until(() => onEnd.mock.calls.length > 0);
  expect(onEnd.mock.calls).toEqual([[new Error(reason)]]);
  // An ended child stays held until `stop`, so this still writes to its stdin, and the resulting
  // stream error must not surface. `listModels` then rejects with the stored reason without
  // writing.
  client.notify("late", { text: "x".repeat(100_000) });
  await expect(client.listModels()).rejects.toThrow(reason);

  // Here no process comes into being: the spawn error, not an exit, has to reject the request.
  const missing = startClient({ executablePath: "/none/codex" });
  await expect(missing.client.initialize()).rejects.toThrow("ENOENT");
});

it.each([
  ["write without an end", "codex app-server sent a line without an end"],
  ["close the output", "codex app-server closed its output"],
] as const)("ends a program of which nothing more can be heard: %s", async (step, reason) => {
  const { client, perform } = startClient();
  const end = new Promise((resolve) => client.onEnd(resolve));
  const unanswered = client.request("test/silence", {});
  await Promise.all([expect(unanswered).rejects.toThrow(reason), perform([step])]);
  // The client kills this program itself, and the exit by SIGKILL that follows must not replace
  // the first reason.
  expect(await end).toEqual(new Error(reason));
});

it("ends a program that doesn't want to, together with what that has started", async () => {
  const { client, perform, said } = startClient();
  await perform(["start a child and stay"]);
  const pids: number[] = await said();
  expect(pids.map(isRunning)).toEqual([true, true]);
  // A stopped child's requests are rejected only when it exits. The message therefore names
  // SIGKILL, which `stop` sends after its delay because SIGTERM had no effect.
  const unanswered = client.request("test/silence", {});
  client.stop();
  await expect(unanswered).rejects.toThrow(/exited signal SIGKILL$/);
  await until(() => !pids.some(isRunning));
});
