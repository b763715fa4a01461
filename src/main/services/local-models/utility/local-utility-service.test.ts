/*
 * Runs the service with a fake inspector, generator and event bus, so no model file is read and no
 * thread is started. start() wires these up and records the published events, which the tests
 * compare with the results. Covered are the order of events, the queue, the failure codes, both
 * ways of stopping a generation, and a bus that throws. The last test is about the settings that
 * decide which model is used, and needs no service.
 */
import { expect, it, vi } from "vitest";
import type { BusEvent } from "../../../core/event-bus/bus-event.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { GgufMetadata } from "../gguf/read-gguf-metadata.ts";
import { LocalUtilityService, type LocalUtilityServiceOptions } from "./local-utility-service.ts";
import { resolveLocalUtilitySettings } from "./resolve-local-utility-settings.ts";
import type { UtilityGeneration, UtilityReply } from "./utility-generator.ts";
import type { LocalUtilityRequest } from "./utility-request.ts";

// Some of these tests make it complain.
OTelLoggerFactory.setLogLevel("error");

/**
 * The path and the chat template hold words that the first test then looks for in the events. The
 * template is also what makes this model usable, as qwen3 without one is refused.
 */
const QWEN: GgufMetadata = {
  modelPath: "/home/ann/models/qwen.gguf",
  architecture: "qwen3",
  contextLength: 4096,
  raw: {},
  chatTemplate: "<|im_start|>secret<|im_end|>",
};

const request: LocalUtilityRequest = {
  requestId: "r",
  taskKind: "summarize",
  input: { text: "It rises.", contentType: "plain_text" },
  output: { kind: "text" },
};

/**
 * The options are spread last and so can replace any of the fakes, even the configured path.
 */
function start(
  generate: (generation: UtilityGeneration) => Promise<UtilityReply> = async () => ({ text: "Bread." }),
  options: LocalUtilityServiceOptions = {},
) {
  const events: BusEvent[] = [];
  const service = new LocalUtilityService({
    configuredModelPath: QWEN.modelPath,
    metadataInspector: { inspect: async () => QWEN },
    generator: { generate },
    eventBus: { publish: (event) => void events.push(event) },
    ...options,
  });
  return { service, events, types: () => events.map(({ type }) => type.replace("local-utility.", "")) };
}

/** Ends only when it is told to. */
const untilAborted = ({ abortSignal }: UtilityGeneration) =>
  new Promise<never>((_, reject) => {
    // A signal that has already fired sends no further abort event. Without this check the promise
    // would never settle when the caller gave up early.
    if (abortSignal.aborted) reject(abortSignal.reason);
    abortSignal.addEventListener("abort", () => reject(abortSignal.reason));
  });

it("A request is followed by events, which tell neither where the model is nor what it was asked", async () => {
  const trace = { runId: "run", executionId: "e", actorId: "ann", vaultId: "v", surface: "in-app" };
  const reply = { text: " Bread.", finishReason: "length", warnings: ["Cut"] };
  const { service, events, types } = start(async () => reply);
  // The raw text keeps its leading space, while the parsed output is trimmed.
  expect(await service.generate({ ...request, trace })).toMatchObject({
    ok: true,
    output: "Bread.",
    rawText: " Bread.",
    warnings: ["Cut"],
    priority: "background",
    timings: { queueMs: expect.any(Number), parsingMs: expect.any(Number) },
  });
  // Between the verdict and the start of the generation comes one diagnostic, the warning that the
  // model family is experimental.
  expect(types()).toEqual([
    "request.accepted",
    "metadata.inspected",
    "compatibility.classified",
    "diagnostic",
    "generation.started",
    "generation.result",
    "parsing.result",
    "terminal",
  ]);
  const severities = events.map(({ severity }) => severity);
  // The first warning is that diagnostic. The second belongs to a reply that has a warning of its
  // own and the finish reason "length".
  expect(severities).toEqual(["info", "info", "info", "warning", "info", "warning", "info", "info"]);
  for (const event of events) {
    // The events are correlated by the run of the trace here. A request without a trace falls back
    // to its own id, which the next test shows with "r".
    expect(event).toMatchObject({ correlationId: "run", executionId: "e", data: { requestId: "r" } });
    expect(event.metadata).toEqual({
      source: "local-gguf-utility",
      actor: "ann",
      interface: "in-app",
      vaultId: "v",
    });
  }
  // One word each from the path, the chat template and the input text.
  expect(JSON.stringify(events)).not.toMatch(/home|secret|rises/);
  expect(events.at(-1)?.data).toMatchObject({ model: { modelPathBasename: "qwen.gguf" } });
});

it("Requests beyond the queue are refused at once, and the others wait for each other", async () => {
  const prompts: string[] = [];
  // Holds the first generation open until the test has seen that the second one waits.
  const gate = Promise.withResolvers<void>();
  const { service, types, events } = start(
    async ({ prompt }) => {
      // The input text is the last line of the prompt, which is enough to tell the requests apart.
      prompts.push(prompt.split("\n").at(-1)!);
      await gate.promise;
      throw new Error("Out of memory");
    },
    { maxQueueDepth: 2 },
  );
  const ask = (text: string) => service.generate({ ...request, input: { text, contentType: "plain_text" } });
  // Both take their places before the first await, since generate counts a request synchronously.
  // The third call therefore finds 2 of 2 places taken.
  const admitted = [ask("first"), ask("second")];
  expect(await ask("third")).toMatchObject({
    ok: false,
    error: { code: "queue-full", message: "Embedded GGUF utility queue is full (2)" },
  });
  expect(types().slice(-2)).toEqual(["queue.rejected", "terminal"]);
  expect(events.at(-1)?.correlationId).toBe("r");
  // The second request is admitted but hasn't reached the generator.
  await vi.waitFor(() => expect(prompts).toEqual(["first"]));
  gate.resolve();
  const error = { code: "generation-failed", message: "Out of memory" };
  // The first failure doesn't keep the second request from running.
  for (const result of await Promise.all(admitted)) expect(result).toMatchObject({ ok: false, error });
  // Succeeds in reaching the generator only if failed requests give their places back. "third"
  // never shows up among the prompts, as it was refused before one was built.
  await ask("fourth");
  expect(prompts).toEqual(["first", "second", "fourth"]);
});

// A row names the code, the request and the options that lead to it. An empty path counts as none,
// "dance" is in no table of tasks, and the default reply "Bread." is not JSON.
it.each([
  ["model-not-configured", request, { configuredModelPath: "" }],
  [
    "unsupported-capability",
    request,
    { metadataInspector: { inspect: async () => ({ ...QWEN, raw: {}, architecture: "gemma4" }) } },
  ],
  ["unsupported-capability", { ...request, taskKind: "dance" }, {}],
  [
    "metadata-inspection-failed",
    request,
    { metadataInspector: { inspect: () => Promise.reject(new Error("Cut off")) } },
  ],
  ["output-parser-failed", { ...request, taskKind: "metadata", output: { kind: "json_object" } }, {}],
] as [string, LocalUtilityRequest, LocalUtilityServiceOptions][])(
  "A request ends with %s",
  async (code, wanted, options) => {
    const { service, events } = start(undefined, options);
    expect(await service.generate(wanted)).toMatchObject({ ok: false, error: { code } });
    const ends = events.filter(({ type }) => type === "local-utility.terminal");
    // Matching against an array of one also proves that there is a single terminal event.
    expect(ends).toMatchObject([{ severity: "error", data: { errorCode: code, terminalReason: code } }]);
  },
);

it("A request ends when its time is over or its caller gives up", async () => {
  const { service } = start(untilAborted);
  // The 5 ms are shorter than the bound of the task and so replace it.
  const hurried = service.generate({ ...request, resourceLimits: { timeoutMs: 5 } });
  expect(await hurried).toMatchObject({
    error: { code: "generation-timeout", message: "Embedded GGUF utility generation timed out" },
  });
  const caller = new AbortController();
  const cancelled = service.generate({ ...request, resourceLimits: { abortSignal: caller.signal } });
  // Fires before the queued step has begun, so the signal is already aborted when the generator
  // gets it. The message of the reason ends up in the result.
  caller.abort(new Error("Never mind"));
  expect(await cancelled).toMatchObject({ error: { code: "generation-cancelled", message: "Never mind" } });
});

it("A bus that fails disturbs no request", async () => {
  const publish = vi.fn(() => {
    throw new Error("Closed");
  });
  const { service } = start(undefined, { eventBus: { publish } });
  expect(await service.generate(request)).toMatchObject({ ok: true });
  // The same eight events as in the first test: publishing goes on after a failure, and the
  // request never notices.
  expect(publish).toHaveBeenCalledTimes(8);
});

it("The model is used only where the user has switched it on and picked a file", async () => {
  const path = "local-gguf-utility-model-path";
  const resolve = (isOn: boolean, preferences: object) => {
    const settings = { featureFlags: { "local-gguf-utility-enabled": isOn }, preferences };
    const storage = { getUserSettings: async () => settings as never };
    return resolveLocalUtilitySettings({ getSettingsStorage: () => storage }, "ann");
  };
  // Both the flag and the path are needed. Below, the flag outweighs a path that is set, and a
  // path of blanks counts as none.
  expect(await resolve(true, { [path]: "/m.gguf" })).toEqual({ ok: true, modelPath: "/m.gguf" });
  expect(await resolve(false, { [path]: "/m.gguf" })).toMatchObject({ error: { code: "feature-disabled" } });
  expect(await resolve(true, { [path]: "  " })).toMatchObject({ error: { code: "model-not-configured" } });
  // Throws where the storage is looked up, not where it is read. This has to become a result with
  // a general message, and the original error is left to a single log warning.
  const getSettingsStorage = () => {
    throw new Error("Not bound");
  };
  const logger = { warn: vi.fn() };
  expect(await resolveLocalUtilitySettings({ getSettingsStorage, logger }, "ann")).toMatchObject({
    error: { code: "settings-unavailable", message: "Settings storage is not available" },
  });
  expect(logger.warn).toHaveBeenCalledOnce();
});
