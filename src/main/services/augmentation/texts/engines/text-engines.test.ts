/*
 * Checks how the two engines answer through `write`: with a text, or with a refusal that carries a
 * reason. The local engine runs on stubbed settings and generators, so each test decides when a
 * text is done, cut short or too long. The remote one talks to a service started for the test,
 * whose reply can be swapped between calls. Permission is a variable that its callback reads
 * afresh, which lets one engine be tried both ways. The last table covers the cleaning of error
 * messages on its own.
 */
import { expect, it, vi } from "vitest";
import { getStaticModelInfo } from "../../../../../../shared/models/static-models.ts";
import { createTestProviders } from "../../../agent/testing/create-test-providers.ts";
import { ModelServices } from "../../../agent/testing/model-services.ts";
import { ModelExpenses } from "../../../agent/usage/model-expenses.ts";
import type { GgufMetadata } from "../../../local-models/gguf/read-gguf-metadata.ts";
import { LocalUtilityService } from "../../../local-models/utility/local-utility-service.ts";
import { OUTPUT_TRUNCATED_WARNING } from "../../../local-models/utility/worker-pool-utility-generator.ts";
import { LocalTextEngine } from "./local-text-engine.ts";
import { redactProviderError } from "./redact-provider-error.ts";
import { RemoteTextEngine } from "./remote-text-engine.ts";
import type { TextRequest } from "./text-engine.ts";

/**
 * Shared by the requests that nobody cancels; the queue test makes a second controller for the one
 * it aborts.
 */
const { signal } = new AbortController();

const QWEN: GgufMetadata = {
  modelPath: "/models/small.gguf",
  architecture: "qwen3",
  contextLength: 4096,
  raw: {},
  chatTemplate: "<|im_start|><|im_end|>",
};

// Each row holds a name, the request, whether the feature flag is on, and a part of the expected
// reason. The reasons differ, so a row can't pass because another row's refusal came first.
it.each<[string, Pick<TextRequest, "task" | "text">, boolean, string]>([
  ["nothing to read", { task: "summarize", text: "  " }, true, "Cannot summarize empty block content"],
  ["no model", { task: "summarize", text: "x" }, false, "Enable the local utility model"],
  ["half a translation", { task: "translate", text: "x" }, true, "too long to translate inline"],
])("the model of this computer refuses %s", async (_, request, isEnabled, reason) => {
  const settings = {
    featureFlags: { "local-gguf-utility-enabled": isEnabled },
    preferences: { "local-gguf-utility-model-path": "/models/small.gguf" },
  };
  // Only the third row depends on this. The generator reports success, but with the truncation
  // warning, and half a translation has to come back as a refusal rather than as a text.
  const result = { ok: true, output: "half", warnings: [OUTPUT_TRUNCATED_WARNING] };
  const engine = new LocalTextEngine({
    getSettingsStorage: () => ({ getUserSettings: async () => settings as never }),
    getWorkerPool: () => undefined,
    eventBus: { publish: () => {} },
    createUtilityService: () => ({ generate: async () => result as never }),
  });
  const outcome = await engine.forUser("user-1", {}).write({ ...request, signal });
  expect(outcome).toMatchObject({ ok: false, reason: expect.stringContaining(reason) });
});

it("has the model of this computer write one text after the other, without those that are cancelled", async () => {
  const settings = {
    featureFlags: { "local-gguf-utility-enabled": true },
    preferences: { "local-gguf-utility-model-path": "/models/small.gguf" },
  };
  // Holds one resolver for each generation that has begun. Its length tells how many texts reached
  // the generator, and calling an entry lets that one finish.
  const writing: (() => void)[] = [];
  const service = new LocalUtilityService({
    configuredModelPath: "/models/small.gguf",
    metadataInspector: { inspect: async () => QWEN },
    generator: {
      generate: async ({ request }) => {
        await new Promise<void>((resolve) => writing.push(resolve));
        return { text: `${request.input.text}!` };
      },
    },
  });
  const engine = new LocalTextEngine({
    getSettingsStorage: () => ({ getUserSettings: async () => settings as never }),
    getWorkerPool: () => undefined,
    eventBus: { publish: () => {} },
    createUtilityService: () => service,
  });
  // `write` is taken off its object and called bare, so it must work without `this`.
  const { write } = engine.forUser("user-1", {});
  const stop = new AbortController();
  const first = write({ task: "translate", text: "one", signal });
  // The first text has to be inside the generator before the others are requested; otherwise the
  // wait of the other two would prove nothing.
  await vi.waitFor(() => expect(writing).toHaveLength(1));
  const cancelled = write({ task: "summarize", text: "two", signal: stop.signal });
  const last = write({ task: "summarize", text: "three", signal });
  stop.abort();
  // The refusal arrives while the first text is still held, so cancelling doesn't wait for its
  // turn. The length of 1 below shows that "two" wasn't handed to the generator.
  expect(await cancelled).toEqual({ ok: false, reason: "Action work was cancelled" });
  expect(writing).toHaveLength(1);
  // Finishing the first lets the next one in. The second resolver belongs to "three", as the
  // cancelled text is passed over.
  writing[0]!();
  expect(await first).toMatchObject({ ok: true, text: "one!" });
  await vi.waitFor(() => expect(writing).toHaveLength(2));
  writing[1]!();
  expect(await last).toMatchObject({ ok: true, text: "three!" });
});

it("has the model of this computer sum up as much as it takes, and says that this is only the beginning", async () => {
  const settings = {
    featureFlags: { "local-gguf-utility-enabled": true },
    preferences: { "local-gguf-utility-model-path": "/models/small.gguf" },
  };
  // Lengths of the texts the generator was given. They are noted before the error is thrown, so
  // attempts that turn out too long count as well.
  const read: number[] = [];
  const service = new LocalUtilityService({
    configuredModelPath: "/models/small.gguf",
    metadataInspector: { inspect: async () => QWEN },
    generator: {
      generate: async ({ request: { input } }) => {
        read.push(input.text.length);
        // A text of exactly 9000 characters still passes. The code at the start of the message is
        // what this stub offers the engine to tell an overlong text from other failures.
        if (input.text.length > 9000) throw new Error("LOCAL_UTILITY_INPUT_TOO_LARGE: 4000 tokens");
        return { text: "In short." };
      },
    },
  });
  const { write } = new LocalTextEngine({
    getSettingsStorage: () => ({ getUserSettings: async () => settings as never }),
    getWorkerPool: () => undefined,
    eventBus: { publish: () => {} },
    createUtilityService: () => service,
  }).forUser("user-1", {});
  const sumUp = (text: string) => write({ task: "summarize", text, signal });
  expect(await sumUp("word ".repeat(100))).not.toHaveProperty("coversBeginning");
  expect(await sumUp("word ".repeat(4000))).toMatchObject({ text: "In short.", coversBeginning: true });
  // Each sign of Chinese can be a token.
  expect(await sumUp("玫瑰".repeat(6000))).toMatchObject({ text: "In short.", coversBeginning: true });
  // 500 characters lose their last blank and are read as 499. Of 20,000 the first try takes
  // 12,000, which is refused, and the second three quarters of that, 9000, which passes. The
  // 12,000 Chinese signs are cut to 3300 at once, without a failed try.
  expect(read).toEqual([499, 12_000, 9000, 3300]);
});

it("takes nothing from a service that fails or says nothing, and sends nothing that is not allowed", async () => {
  // `await using` shuts the service down when the test ends, even if an expectation fails. Its
  // first reply is a lone blank, which must not count as a translation.
  await using services = await ModelServices.start(() => ({ text: " " }));
  const providers = createTestProviders(services, { environment: {} });
  await providers.ensureProvidersInitialized();
  const info = getStaticModelInfo("gpt-5.4-mini")!;
  // Read by the callback at each write, so changing it affects the engine that already exists.
  let isAllowed = true;
  const engine = new RemoteTextEngine({
    engine: {
      kind: "remote",
      providerKind: "openai",
      providerModelId: info.id,
      entityVariant: "remote-openai-v1",
    },
    isAllowed: async () => isAllowed,
    getModel: async () => ({ handle: providers.getProvider(info.id, { providerId: "openai" }), info }),
    expenses: new ModelExpenses({ recordUsage: async () => {} }),
    actor: { type: "user", id: "user-1" },
    logger: { warn: () => {} },
  });
  const write = (text: string) => engine.write({ task: "translate", text, signal });
  isAllowed = false;
  expect(await write("x")).toMatchObject({ reason: expect.stringContaining("Nothing was sent") });
  // The refusal alone wouldn't prove that the text stayed here; the empty list of requests does.
  expect(services.requests).toEqual([]);
  isAllowed = true;
  expect(await write("x")).toMatchObject({ ok: false });
  services.reply = () => ({ refusal: "wrong-key" });
  const refused = await write("x");
  expect(refused).toMatchObject({ ok: false });
  // The whole outcome is searched, not just its reason, so a key in any other field would fail the
  // test, too.
  expect(JSON.stringify(refused)).not.toContain("sk-openai-1");
});

// In order: a key after `api_key=`, where the words around it survive; a bare key beginning with
// `sk-`; a message of 300 characters cut to 200; and an empty message, for which the fallback is
// told.
it.each([
  ["Bad request: api_key=abc123, try again", "Bad request: api_key=<redacted>, try again"],
  ["Incorrect API key provided: sk-abcdefgh123", "Incorrect API key provided: <redacted>"],
  ["x".repeat(300), "x".repeat(200)],
  ["", "It failed"],
])("tells of %j without keys", (message, expected) => {
  expect(redactProviderError(new Error(message), "It failed")).toBe(expected);
});
