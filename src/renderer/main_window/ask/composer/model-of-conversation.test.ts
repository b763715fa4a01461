/*
 * Checks who answers in a conversation: `chooseModel` has to give the expected key, or nobody
 * where the wanted model is gone, and `findWantedModel` then has to give the right explanation.
 * The tables hold what differs from `ALONE`, a situation without a choice, a thread or an agent's
 * own model. The model chosen last is state of the module and outlives a test, so each test sets
 * it before it asks.
 */
import { expect, it, vi } from "vitest";
import { noteUnchosenModel } from "../../../../../shared/agent/model-of-conversation.ts";
import type { AvailableCatalogModel } from "../../../../../shared/models/model-catalog-curation.ts";
import { chooseModel, findWantedModel, latestModelKey } from "./model-of-conversation.ts";

// Vitest lifts this above the imports, so the real bridge is never loaded. A method called on the
// empty one would throw.
vi.mock("../../bridge/bridge.ts", () => ({ bridge: {} }));
// The imports have run by now, so this serves the calls made during the tests, not the loading of
// the modules.
vi.stubGlobal("localStorage", { setItem: vi.fn() });

/**
 * The target needs a colon: “openai:gpt” gives the provider's model id “gpt”, and stays whole as
 * key, name and execution target.
 */
const toModel = (target: string): AvailableCatalogModel => ({
  key: target,
  runtime: "internal-cloud",
  providerModelId: target.split(":")[1]!,
  displayName: target,
  source: "live",
  authenticated: true,
  recommended: true,
  executionTargetId: target,
  enabled: true,
});
/**
 * Shares the name “gpt” with “openai:gpt”, so that a lookup by the bare name could confuse the
 * two.
 */
const OF_CODEX = {
  ...toModel("codex-1:gpt"),
  runtime: "external-codex",
  executionTargetId: "codex-1",
} as const;
const MODELS = [OF_CODEX, ...["anthropic:claude", "openai:gpt", "google:gemini"].map(toModel)];
const OF_OLLAMA = toModel("ollama-cloud:glm");
/**
 * Because of the kind “default”, its own model is passed over, and that of the heir counts.
 */
const DEFAULT_AGENT = { kind: "default", name: "Kestrune", model: "openai/gpt-5.5" } as const;
const MIRA = { kind: "own", name: "Mira", model: "google/gemini" } as const;
const ALONE = { modelKey: undefined, thread: undefined, agent: DEFAULT_AGENT, heir: DEFAULT_AGENT };

type Choice = Parameters<typeof chooseModel>[1];

// A row holds the name, what differs from `ALONE`, the expected key and, if need be, what was
// chosen last. Where nobody has chosen, “openai:gpt” is expected although others stand before it
// in the list, so the place in the array doesn't decide.
it.each<[string, Partial<Choice>, string | undefined, latest?: string]>([
  [
    "what was chosen for the message",
    { modelKey: "openai:gpt", thread: { model: "anthropic/claude" } },
    "openai:gpt",
  ],
  [
    "the conversation’s own model",
    { thread: { model: "anthropic/claude" } },
    "anthropic:claude",
    "openai:gpt",
  ],
  ["the assistant outside that did before", { thread: { model: "external:codex-1:gpt" } }, "codex-1:gpt"],
  ["no assistant outside for a model of that name", { thread: { model: "gpt" } }, "openai:gpt"],
  ["the model of the agent", { agent: MIRA }, "google:gemini", "openai:gpt"],
  ["what was chosen last", {}, "google:gemini", "google:gemini"],
  ["what was added by hand and is listed by now", {}, "google:gemini", "internal-cloud:google/gemini"],
  [
    "what was chosen last, for an agent without a model",
    { agent: { ...MIRA, model: null } },
    "openai:gpt",
    "openai:gpt",
  ],
  ["the first that there is, where nobody has chosen", {}, "openai:gpt"],
  ["the model chosen in the settings", { heir: { model: "anthropic/claude" } }, "anthropic:claude"],
])("has %s answer", (_, choice, key, latest = "") => {
  // A row without a last choice gets the empty string, which becomes null here and clears what the
  // row before has set.
  latestModelKey.set(latest || null);
  expect(chooseModel([OF_OLLAMA, ...MODELS], { ...ALONE, ...choice })?.key).toBe(key);
});

// Here the thread's model is noted as unchosen, so it may give way. In the fourth row it doesn't,
// as it runs here and the agent's is a service. “qwen3” is gone, and “local-server:qwen4” takes
// its place, being of the same provider.
it.each<[string, answered: string | undefined, ofAgent: string, key: string]>([
  ["who has answered", "openai/gpt", "openai/gpt-5.5", "openai:gpt"],
  ["the model that the agent has got since", "openai/gpt", "local-server/qwen4", "local-server:qwen4"],
  ["no service in place of one here", "local-server/qwen4", "anthropic/claude", "local-server:qwen4"],
  ["what the server has in place of that", "local-server/qwen3", "anthropic/claude", "local-server:qwen4"],
  ["what it has in place of the agent’s", undefined, "local-server/qwen3", "local-server:qwen4"],
])("has %s answer where nobody has chosen a model for the conversation", (_, answered, ofAgent, key) => {
  // With a thread, another last choice is set on purpose: it must not win over the thread's model
  // or the agent's.
  latestModelKey.set(answered ? "google:gemini" : null);
  const thread = answered ? { model: answered, metadata: noteUnchosenModel(answered) } : undefined;
  const models = [OF_OLLAMA, ...MODELS, toModel("local-server:qwen4")];
  expect(chooseModel(models, { ...ALONE, thread, heir: { model: ofAgent } })?.key).toBe(key);
});

it.each<[string, Partial<Choice>, string, latest?: string]>([
  [
    "the model that was chosen last",
    {},
    "The model that you chose last can’t be reached now. Start its server, or choose another one.",
    "internal-local:qwen3-8b",
  ],
  [
    "what was chosen for the message",
    { modelKey: "internal-local:qwen3-8b", thread: { model: "openai/gpt" } },
    "The model that you chose last can’t be reached now. Start its server, or choose another one.",
  ],
  [
    "a conversation’s model",
    { thread: { model: "xai/grok" } },
    "The model of this conversation can’t be reached now. Choose another one.",
  ],
  [
    "an agent’s model",
    { agent: { ...MIRA, model: "local-server/qwen3-8b" } },
    "The model of Mira can’t be reached now. Start its server, or choose another one.",
  ],
])("has nobody answer in place of %s", (_, choice, gone, latest = "") => {
  // `MODELS` still has others that could answer, and none of them may step in. For “xai/grok” the
  // text doesn't speak of starting a server, since the id doesn't begin with “local-server/”.
  latestModelKey.set(latest || null);
  expect(chooseModel(MODELS, { ...ALONE, ...choice })).toBeUndefined();
  expect(findWantedModel({ ...ALONE, ...choice })?.gone).toBe(gone);
});

// The list isn't empty, but its one model is filtered out before the first is taken.
it("Never picks a model of Ollama’s cloud by itself", () => {
  latestModelKey.set(null);
  expect(chooseModel([OF_OLLAMA], ALONE)).toBeUndefined();
});
