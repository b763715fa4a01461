/*
 * Drives StepEngine through whole runs, with scripted model replies in place of real providers. A
 * test scripts the replies, prepares a config and a state, runs the engine, and then looks at
 * three things: the result, the events published, and the requests that the model services have
 * recorded. Engine, services and providers are shared by all tests, while the list of requests
 * starts empty for each. Many tests find a request by its position, so one model call more or less
 * changes what they look at.
 */
import { type ModelMessage, simulateReadableStream } from "ai";
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { z } from "zod";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { appContext } from "../../../../database/testing/test-contexts.ts";
import { estimateTokens } from "../../../../libs/estimate-tokens.ts";
import { wait } from "../../../../libs/wait.ts";
import type { ActionDefinition } from "../../../action-registry/action-definition.ts";
import type { HITLApprovalResponse } from "../../../action-registry/hitl-adapter.ts";
import { startVaultActions } from "../../../block-navigation/testing/start-vault-actions.ts";
import { deriveModel } from "../../../local-models/derive-model.ts";
import type { ModelStreamPart } from "../../../local-models/language-model.ts";
import { toLocalServerModelInfo } from "../../../local-models/server/to-local-server-model-info.ts";
import type { RunRecord } from "../../../receipts/run-record.ts";
import { createVaultActions } from "../../../vault-query/create-vault-actions.ts";
import { DEFAULT_RUN_BUDGET } from "../../budgets/budget-config.ts";
import { derivePromptProjectionSidecar } from "../../memory/messages/derive-prompt-projection-sidecar.ts";
import type { ProviderManager } from "../../providers/provider-manager.ts";
import { createTestProviders } from "../../testing/create-test-providers.ts";
import type { ModelReply } from "../../testing/model-reply.ts";
import { ModelServices } from "../../testing/model-services.ts";
import { ActionCompensationRunner } from "./action-compensation-runner.ts";
import { StepEngine } from "./step-engine.ts";
import { prepareRun, type RunSetting, VAULT } from "./testing/start-run.ts";

// Many runs here are refused, stopped or cut off on purpose, so only errors are logged.
OTelLoggerFactory.setLogLevel("error");

/**
 * Config and state are handed over with each run, so one engine serves all tests.
 */
const engine = new StepEngine();
/**
 * The model knows an action by its id with an underscore for the dot: replies call this one
 * weather_read.
 */
const SKY: Partial<ActionDefinition> = { id: "weather.read", execute: async () => ({ sky: "sunny" }) };
/**
 * Its side effect class is what matters here: its calls count in writeActionCount, are listed as
 * begun changes, and keep a failed run from being repeated.
 */
const NOTE: Partial<ActionDefinition> = { id: "note.write", sideEffectClass: "write" };
/** So many that no model is shown them all. */
const STATIONS: readonly Partial<ActionDefinition>[] = Array.from({ length: 40 }, (_, number) => ({
  id: `weather.station${number}`,
  description: `Reads station ${number}`,
  // Not the "sunny" of SKY, so a result shows which of the tools has answered.
  execute: async () => ({ sky: "grey" }),
}));

let services: ModelServices;
let providers: ProviderManager;

beforeAll(async () => {
  // The providers are built upon the started services, and have to be initialized before a test
  // asks for one of their models.
  services = await ModelServices.start();
  providers = createTestProviders(services);
  await providers.ensureProvidersInitialized();
});
afterAll(() => services.close());
beforeEach(() => {
  // Emptied in place, so it stays the same array. A script set by an earlier test isn't reset: a
  // test that sets none goes on with it, and once its replies are used up it says "Done."
  services.requests.length = 0;
});

/** Has the model give these replies, one after the other. */
function reply(...replies: readonly ModelReply[]): void {
  // A readonly list can't be shifted, hence the copy.
  const left = [...replies];
  // After the last scripted reply comes a text without calls, which ends the run. So a test that
  // scripts one call sees two steps.
  services.reply = () => left.shift() ?? { text: "Done." };
}

/**
 * Being a plain object, the reply can be spread beside a text, for a model that speaks and calls a
 * tool at once.
 */
const callOf = (name: string, input: object = {}): ModelReply => ({ calls: [{ name, input }] });

/**
 * Reads the providers only when it is called, since they are not there before beforeAll has run.
 */
const prepare = (setting: Omit<RunSetting, "providers"> = {}) => prepareRun({ providers, ...setting });

/** A model that streams these parts, whatever it is asked. */
function modelThatStreams(modelId: string, chunks: readonly object[]) {
  // Only streaming works on this model. A run that asked for its answer in one piece would fail
  // with "Not streamed".
  return deriveModel(providers.getProvider(modelId), {
    doGenerate: () => Promise.reject(new Error("Not streamed")),
    // The cast lets tests write only the fields that they need, such as a finish without token
    // counts.
    doStream: async () => ({ stream: simulateReadableStream({ chunks: chunks as ModelStreamPart[] }) }),
  });
}

/**
 * The shared id is what ties the piece of text to its start and its end.
 */
const textParts = (delta: string) => [
  { type: "text-start", id: "0" },
  { type: "text-delta", id: "0", delta },
  { type: "text-end", id: "0" },
];
/**
 * The counts of tokens are left empty, so runs on such a stream aren't checked for usage or cost.
 */
const finish = (unified: string) => ({
  type: "finish",
  finishReason: { unified },
  usage: { inputTokens: {}, outputTokens: {} },
});

/**
 * Returns what was prepared along with the result, so a test can also look at the events of the
 * run.
 */
async function run(setting: Omit<RunSetting, "providers"> = {}) {
  const prepared = await prepare(setting);
  return { ...prepared, result: await engine.run(prepared.config, prepared.state) };
}

describe("a run", () => {
  // The same script has to lead to the same steps, counts and events through each of these
  // providers.
  it.each([
    ["google", "gemini-3-pro"],
    ["anthropic", "claude-sonnet-4-6"],
    ["openai", "gpt-5.5"],
    ["xai", "grok-4"],
    ["local-server", "qwen3-8b"],
  ])("goes on until the model has said all: %s", async (provider, modelId) => {
    // The text comes in two pieces: the journal joins them to "Let me look.", while the stream
    // passes them on one by one. The reasoning must show up in neither.
    const first = {
      reasoning: "Paris?",
      text: ["Let me ", "look."],
      calls: [{ name: "weather_read", input: {} }],
    };
    reply(first, { text: "Take a hat." });
    const { result, dataOf, types } = await run({ provider, modelId, actions: [SKY] });
    // Each of the two model calls is a step of its own, and the token count is the sum of both.
    expect(result).toMatchObject({
      outcome: "completed",
      state: { toolCallCount: 1, writeActionCount: 0, currentStep: 2, accumulatedUsage: { totalTokens: 28 } },
      journalSteps: [
        {
          stepNumber: 1,
          commitStatus: "committed",
          modelResponse: { text: "Let me look.", toolCalls: [{ toolName: "weather_read" }] },
          toolResults: [
            { error: null, result: { sky: "sunny" }, invocationReceipt: { actionId: "weather.read" } },
          ],
        },
        { stepNumber: 2, modelResponse: { text: "Take a hat.", toolCalls: [] }, toolResults: [] },
      ],
    });
    expect(JSON.stringify(result.state.messages.at(-1))).toContain("Take a hat.");
    // The second request is the first that can carry the tool's result. The receipt of the call
    // stays in the journal and must not reach the model.
    expect(services.requests[1]?.sent).toContain("sunny");
    expect(services.requests[1]?.sent).not.toContain("invocationReceipt");
    expect(dataOf("agent:stream-chunk").map(({ delta }) => delta)).toEqual([
      "Let me ",
      "look.",
      "Take a hat.",
    ]);
    expect(dataOf("agent.execution.started")).toMatchObject([
      // By it the run stands among the vault's tasks.
      { systemPrompt: "You help.", prompt: "Hello", vaultId: VAULT },
    ]);
    expect(dataOf("agent:stream-tool-call")).toHaveLength(1);
    expect(dataOf("agent.model.call")).toMatchObject([{ stepNumber: 1 }, { stepNumber: 2 }]);
    expect(types().at(-1)).toBe("agent:execution-completed");
  });

  it("answers in one piece where nobody follows it", async () => {
    reply(callOf("weather_read"), { text: "Take a hat." });
    // Without telemetry the model is asked for its answer in one piece, which the path of the
    // request shows. Usage has to add up as it does when streamed.
    const { result, events } = await run({ actions: [SKY], config: { telemetry: undefined } });
    expect(result).toMatchObject({ outcome: "completed", state: { accumulatedUsage: { totalTokens: 28 } } });
    expect(services.requests[0]?.path).not.toContain("stream");
    expect(events).toEqual([]);
  });

  it("lets the model correct itself", async () => {
    const inputSchema = z.object({ city: z.string() });
    // First a tool that doesn't exist, then a wrong field, then the right call. Each error goes
    // back to the model as a result and doesn't end the run.
    reply(
      callOf("weather_tell"),
      callOf("weather_read", { town: "Paris" }),
      callOf("weather_read", { city: "Paris" }),
    );
    const { result } = await run({ actions: [{ ...SKY, inputSchema }] });
    const errors = result.journalSteps.map(({ toolResults }) => toolResults[0]?.error);
    // Null is a call that went well. Undefined belongs to the fourth step, the closing "Done.",
    // which has no results at all.
    expect(errors).toEqual([
      expect.stringContaining('no tool "weather_tell"'),
      expect.stringContaining("city"),
      null,
      undefined,
    ]);
    expect(services.requests[1]?.sent).toContain("weather_tell");
    // Two errors in a row were counted, but the good call after them sets the count back to 0.
    expect(result).toMatchObject({ outcome: "completed", state: { consecutiveToolErrors: 0 } });
  });

  it("uses tools side by side as far as they allow it", async () => {
    const log: string[] = [];
    const action = (name: string, concurrencyPolicy: ActionDefinition["concurrencyPolicy"]) => ({
      id: `work.${name}`,
      concurrencyPolicy,
      // The pause keeps a tool busy long enough for another to start beside it, if it may.
      execute: async () => {
        log.push(`+${name}`);
        await wait(20);
        log.push(`-${name}`);
        return {};
      },
    });
    const names = ["a", "b", "alone", "c"];
    reply({ calls: names.map((name) => ({ name: `work_${name}`, input: {} })) });
    const { result } = await run({
      actions: [
        action("a", "parallel"),
        action("b", "parallel"),
        action("alone", "exclusive"),
        action("c", "parallel"),
      ],
    });
    // Both parallel tools begin before either ends. Entries 2 and 3 are their ends, whose order is
    // left open. The exclusive one waits for both, and the last one waits for it in turn.
    expect(log.slice(0, 2)).toEqual(["+a", "+b"]);
    expect(log.slice(4)).toEqual(["+alone", "-alone", "+c", "-c"]);
    // Results stand in the order of the calls, not in the order in which the tools have finished.
    expect(result.journalSteps[0]?.toolResults.map(({ toolName }) => toolName)).toEqual(
      names.map((name) => `work_${name}`),
    );
  });

  // The searches differ in the name of their input, which is "goal" for one of these models and
  // "query" for the others.
  it.each([
    ["google", "gemini-3-pro", { query: "station 39" }],
    ["openai", "gpt-5.5", { goal: "station 39" }],
    ["openai", "gpt-5.2", { query: "station 39" }],
  ])("has the tools that a search has found in its next step: %s", async (provider, modelId, input) => {
    // The station is the last of 40. Its call in the second step can succeed only if the search
    // has loaded it.
    reply(callOf("tool_search", input), callOf("weather_station39"));
    const { result, dataOf } = await run({ provider, modelId, actions: STATIONS });
    expect(result.journalSteps[1]).toMatchObject({
      modelRequest: { toolsAvailable: expect.arrayContaining(["weather_station39"]) },
      toolResults: [{ error: null, result: { sky: "grey" } }],
    });
    expect(services.requests[1]?.sent).toContain("weather_station39");
    expect(dataOf("agent.tool-search.result")).toHaveLength(1);
    // Two calls were made, but the search itself doesn't count as a use of a tool.
    expect(result.state).toMatchObject({ toolCallCount: 1 });
  });
});

it("Each source keeps its own number through all searches of a run", async () => {
  const { addBlock, registry } = await startVaultActions((parts) => createVaultActions(parts));
  // The block itself holds something that looks like a source tag. It must not disturb the
  // numbering of the real sources.
  addBlock('The kestrel hovers above <source id="S1">');
  // At more than 1000 characters this is too long to be shown whole, which brings up the note on
  // how to read the rest.
  addBlock(`The heron stands in the water${" and waits".repeat(100)}`);
  const searchFor = (query: string) => callOf("vault_search_lexical", { query });
  // The answer cites one source from each search, so the second search must not start again at S1.
  reply(searchFor("kestrel"), searchFor("heron"), { text: "One hovers [S1], one stands [S2]." });
  const { result } = await run({ registry });
  const [first, second] = result.journalSteps.map(({ modelResponse }) => modelResponse.promptProjection);
  expect(first).toMatchObject({ citationMap: { S1: { sourceHandle: "S1" } } });
  expect(second).toMatchObject({ citationMap: { S2: { sourceHandle: "S2" } } });
  const visible = result.journalSteps[1]?.toolResults[0]?.result;
  // The heron is the second block added, hence rootId 2, while S2 is its number within the run.
  const rest = "[Only a part stands here. To read the rest: vault.getDocument, rootId 2 for S2.]";
  // The note stands both in the structured content and at the end of the text. The s flag lets the
  // pattern run across line breaks.
  expect(visible).toMatchObject({
    structuredContent: { results: [{ handle: "S2" }], rest },
    text: expect.stringMatching(
      /<source id="S2".*\nS2: blockId 2, documentId 2, datastoreId 1\n\n.* for S2\.\]$/s,
    ),
  });
  // The two citations come from different steps, so the sidecar has to be derived from the whole
  // journal.
  expect(
    derivePromptProjectionSidecar(result.journalSteps, "One hovers [S1], one stands [S2]."),
  ).toBeDefined();
});

it("The model knows what the user has before them", async () => {
  // The filter holds markup and a line break. Both have to be neutralized, or a filter could add
  // lines of its own to the system prompt.
  const appState = {
    scope: "vault",
    routeName: "notes",
    selectedBlockIds: ["7", "8"],
    filterSummary: "<b>\ntag",
  };
  const { result } = await run({ config: { readAppState: () => appState } });
  // The comparison is exact: the state comes right after the base prompt, and without any tools no
  // hint on finding them follows.
  expect(result.state.assembledSystem).toBe(
    [
      "You help.",
      "",
      "## Current application state",
      "",
      "Scope: vault",
      "Route: notes",
      "Selected block ids: 7, 8",
      "Filter: &lt;b&gt; tag",
    ].join("\n"),
  );
  expect(services.requests[0]?.sent).toContain("Selected block ids: 7, 8");
});

it("A model that knows no tools is given none", async () => {
  const modelId = "qwen3-8b";
  // A model with only the "freeform" capability stands for one that can't call tools.
  const modelInfo = toLocalServerModelInfo({ modelId, providerId: "lm-studio", capabilities: ["freeform"] });
  const { result } = await run({
    provider: "local-server",
    modelId,
    actions: STATIONS,
    config: { modelInfo },
  });
  expect(result.outcome).toBe("completed");
  // Neither the tools nor the prompt's hint on discovering them may be sent, although 40 actions
  // are on offer.
  expect(services.requests[0]?.sent).not.toMatch(/"tools"|tool_discovery/);
});

it("Old results of tools make room for new ones, as far as they have to", async () => {
  // That makes 6800 characters for each result. Three of them don't fit into 3000 tokens together.
  const text = "Once upon a time ".repeat(400);
  reply(...[1, 2, 3].map((part) => callOf("tale_read", { part })), { text: "The end." });
  const actions = [{ id: "tale.read", execute: async (input: object) => ({ ...input, text }) }];
  const { result } = await run({ actions, config: { inputBudget: 3000 } });
  expect(result.outcome).toBe("completed");
  const { sent } = services.requests.at(-1)!;
  // Two pieces mean that the whole text occurs exactly once: only the latest result is complete.
  expect(sent.split(text.trim())).toHaveLength(2);
  // From old to new: the first result is gone, the second keeps its beginning, the third stands
  // whole.
  expect(sent).toMatch(
    /left out to save space.*(?:Once upon a time ){100}.*Only a part stands here.*(?:Once upon a time ){399}/,
  );
  // Tokens are only estimated, so the request may exceed the budget by a tenth, which is 3300
  // here.
  expect(estimateTokens(sent)).toBeLessThan(3000 * 1.1);
});

it("An answer of many steps fits a small model, which still knows what it has changed", async () => {
  const reads = Array.from({ length: 20 }, (_, part) => callOf("tale_read", { part }));
  // The long text sits in an object within a list, so shortening a call has to reach into nested
  // input. "Bread " 500 times is 3000 characters, of which only the beginning may stay.
  const write = (text: string) => callOf("note_write", { notes: [{ text: text.repeat(500) }] });
  reply(callOf("note_write", { text: "Milk" }), ...reads, write("Bread "), write("Butter "), {
    text: "The end.",
  });
  const modelId = "qwen3-8b";
  // With 900 tokens of input in a window of 1200, 300 are left for the answer.
  const modelInfo = toLocalServerModelInfo({ modelId, providerId: "lm-studio", contextWindow: 1200 });
  const text = "Once upon a time ".repeat(40);
  const actions: Partial<ActionDefinition>[] = [
    NOTE,
    { id: "tale.read", sideEffectClass: "read", execute: async () => ({ text }) },
  ];
  const config = { modelInfo, inputBudget: 900 };
  const { result } = await run({ provider: "local-server", modelId, actions, config });
  expect(result.outcome).toBe("completed");
  // One for each of the 23 calls, and one for the closing text.
  expect(services.requests).toHaveLength(24);
  // The third request from the end follows the twentieth read. The early write is still in it,
  // although most of what was read since had to go.
  expect(services.requests.at(-3)?.sent).toMatch(/Hello.*Milk.*Once upon a time/);
  // After the two long writes, their first words are enough to tell the model what it has changed.
  expect(services.requests.at(-1)?.sent).toMatch(/Hello.*Milk.*Bread.*Butter/);
  // The bound is the whole window, not the input budget: a request may take some of the answer's
  // room, but must never overflow the model.
  for (const { sent } of services.requests) expect(estimateTokens(sent)).toBeLessThan(1200);
}, 20_000);

it("A small model sees all that it has looked for, beside a few words from before, and so comes to an end", async () => {
  const wanted = ["kestrel", "heron"];
  // This model decides by what it is sent: it looks for the first word that it can't see. If
  // planning dropped an earlier call, it would look for the same word again and not come to an
  // end.
  services.reply = ({ sent }) => {
    const next = wanted.find((word) => !sent.includes(word));
    return next ? callOf("tale_read", { about: next }) : { text: "Both are found." };
  };
  const execute = async () => ({ text: "Once upon a time ".repeat(400) });
  const actions = [{ id: "tale.read", sideEffectClass: "read", execute } as const];
  // These 9000 characters of system prompt can't be shortened, so little of the budget is left for
  // results of 6800 characters each.
  const baseSystemPrompt = "You help. ".repeat(900);
  const { config, state } = await prepare({ actions, config: { baseSystemPrompt, inputBudget: 3072 } });
  const before: readonly ModelMessage[] = [
    { role: "user", content: "Good day" },
    { role: "assistant", content: "Welcome back." },
  ];
  // The earlier turn goes before the question, as in a conversation that is being continued.
  const result = await engine.run(config, { ...state, messages: [...before, ...state.messages] });
  // Two searches and the answer make three steps. More would mean that a search was repeated.
  expect(result).toMatchObject({ outcome: "completed", state: { currentStep: 3 } });
  expect(services.requests.at(-1)?.sent).toMatch(/Welcome back.*Once upon a time.*Only a part stands here/);
});

it("What a search for tools has found stays as its provider takes it, however much there is to read", async () => {
  const text = "Once upon a time ".repeat(400);
  const parts = [1, 2, 3].map((part) => callOf("tale_read", { part }));
  reply(callOf("tool_search", { arguments: { goal: "station 39" } }), ...parts, { text: "The end." });
  const actions = [...STATIONS, { id: "tale.read", execute: async () => ({ text }) }];
  await run({ provider: "openai", modelId: "gpt-5.5", actions, config: { inputBudget: 3000 } });
  // The search's output keeps its own type and the tool it has found, while a result of reading
  // after it is left out.
  expect(services.requests.at(-1)?.sent).toMatch(
    /"tool_search_output".*"name":"weather_station39".*left out to save/,
  );
});

it("The model reads the beginning of a result that is too long, however many tools there are", async () => {
  // That is 68,000 characters, far more than the budget of 3000 tokens takes, even without the 41
  // tools.
  const text = "Once upon a time there was a hen. ".repeat(2000);
  reply(callOf("tale_read"), { text: "The end." });
  const actions = [...STATIONS, { id: "tale.read", execute: async () => ({ text }) }];
  await run({ actions, config: { inputBudget: 3000 } });
  // If there was no second request, the text is empty and the checks below fail, instead of the
  // test breaking off here.
  const [, { sent } = { sent: "" }] = services.requests;
  expect(sent).toContain("there was a hen");
  // The note names no way to read the rest, as this tool offers none.
  expect(sent).toContain("[Only a part stands here.]");
  expect(estimateTokens(sent)).toBeLessThan(3000);
});

describe("The latest result has its part of what a small model can read", () => {
  const text = "Once upon a time there was a hen. ".repeat(2000);
  // With 850 characters for each description, ten tools alone take more than 8500 characters.
  const long = "Reads a station. ".repeat(50);
  const stations = STATIONS.map((station) => ({
    ...station,
    description: `${station.description}. ${long}`,
    execute: async () => ({ text }),
  }));
  // An earlier question of about 6800 characters, to compete with the result for room.
  const said: readonly ModelMessage[] = [
    { role: "user", content: `What is a station? ${long.repeat(8)}` },
    { role: "assistant", content: "A place." },
  ];

  // Each case has something else that fills the budget: the tools on offer, tools loaded by a
  // search, or an earlier turn. The last reply of each case brings the long result.
  it.each<[string, readonly Partial<ActionDefinition>[], readonly ModelMessage[], ...ModelReply[]]>([
    ["a few tools", stations.slice(0, 10), [], callOf("weather_station7")],
    [
      "tools that it has found",
      stations,
      [],
      callOf("tool_search", { query: "station 39" }),
      callOf("weather_station39"),
    ],
    ["what was said before", stations.slice(0, 1), said, callOf("weather_station0")],
  ])("whatever else there is, such as %s", async (_case, actions, before, ...replies) => {
    reply(...replies);
    const inputBudget = 3000;
    const { config, state } = await prepare({ actions, config: { inputBudget } });
    await engine.run(config, { ...state, messages: [...before, ...state.messages] });
    const sent = services.requests.at(-1)?.sent ?? "";
    // Takes the shown part of the result, up to the note that it goes on. Without a match it is
    // empty, and the share below is missed.
    const [kept = ""] = /Once upon a time.*(?=\[Only a part)/.exec(sent) ?? [];
    // Planning grants the latest results a quarter of the window. The check asks for slightly
    // less, as tokens are only estimated.
    expect(estimateTokens(kept)).toBeGreaterThanOrEqual(config.contextWindow * 0.24);
    expect(estimateTokens(sent)).toBeLessThan(inputBudget * 1.1);
    // The question itself has to stay, whatever else gives way.
    expect(sent).toContain("Hello");
  });

  it("but leaves room for an answer to a long question", async () => {
    reply(callOf("weather_station0"));
    const actions = stations.slice(0, 1);
    const { config, state } = await prepare({
      actions,
      question: long.repeat(11),
      config: { inputBudget: 3000 },
    });
    await engine.run(config, state);
    const sent = services.requests.at(-1)?.sent ?? "";
    expect(sent).toMatch(/Once upon a time.*Only a part stands here/);
    // Beside such a question the result may take up to half of the room kept for the answer, so
    // the bound is the window and not the input budget.
    expect(estimateTokens(sent)).toBeLessThan(config.contextWindow);
  });
});

it("A provider that has searched for tools itself gets no second answer", async () => {
  const call = { toolCallId: "call-1", toolName: "tool_search" };
  const found = [{ type: "tool_reference", toolName: "weather_station7" }];
  const anthropic = { provider: "anthropic", modelId: "claude-sonnet-4-6" };
  // The call is marked as carried out by the provider, and its result comes in the same stream.
  // The engine has nothing left to do for it.
  const model = modelThatStreams(anthropic.modelId, [
    { type: "tool-call", ...call, input: '{"query":"station 7"}', providerExecuted: true },
    { type: "tool-result", ...call, result: found },
    ...textParts("There is one."),
    finish("stop"),
  ]);
  const { result, dataOf } = await run({ ...anthropic, actions: STATIONS, config: { model } });
  expect(result).toMatchObject({
    outcome: "completed",
    journalSteps: [{ toolResults: [{ result: found }] }],
  });
  // One step is enough: the text after the search is the answer, and asking again would only
  // repeat it.
  expect(result.journalSteps).toHaveLength(1);
  // No tool message may follow, since the provider already has the result of its own search.
  expect(result.state.messages.map(({ role }) => role)).toEqual(["user", "assistant"]);
  expect(dataOf("agent.tool-search.result")).toMatchObject([{ loadedToolNames: ["weather_station7"] }]);
});

describe("a run that is stopped", () => {
  it("says nothing where it had not begun", async () => {
    // The signal is aborted before the run begins, so the model must not be asked even once.
    const { result, types } = await run({ config: { abortSignal: AbortSignal.abort() } });
    // The question stays the last message: nothing is added for an answer that never began.
    expect(result).toMatchObject({
      outcome: "cancelled",
      journalSteps: [],
      state: { messages: [{ role: "user" }] },
    });
    expect(types().filter((type) => type.startsWith("agent.execution"))).toContain(
      "agent.execution.cancelled",
    );
    expect(services.requests).toEqual([]);
  });

  it("keeps what the model has said, and pays for it", async () => {
    const controller = new AbortController();
    // The stream stays open after this text, so only the abort can end the run.
    reply({ text: "The kestrel hovers", ending: "never" });
    const { config, state, events, dataOf } = await prepare({ config: { abortSignal: controller.signal } });
    const running = engine.run(config, state);
    // Waits until a piece of text has been published. An abort before that would test a run that
    // had not begun to answer.
    while (!events.some(({ type }) => type === "agent:stream-chunk")) await wait(5);
    controller.abort();
    const result = await running;
    expect(result).toMatchObject({
      outcome: "cancelled",
      journalSteps: [{ modelResponse: { text: "The kestrel hovers" } }],
    });
    expect(result.state.messages.at(-1)).toEqual({ role: "assistant", content: "The kestrel hovers" });
    // The answer never finished, yet the call has to be charged.
    expect(result.state.accumulatedCost).toBeGreaterThan(0);
    // A run that had begun to answer reports an aborted stream with its text, not a plain
    // cancellation.
    expect(dataOf("agent.stream.aborted")).toMatchObject([{ partialText: "The kestrel hovers" }]);
  });

  it.each([
    ["its provider takes no requests for a while", { refusal: "rate-limit", retryAfterSeconds: 30 }],
    ["its model is silent", { ending: "never" }],
    ["its user is asked", callOf("note_write")],
  ] as const)("ends at once while %s", async (_case, answer) => {
    reply(answer);
    // The signal fires after 200 ms, well within the 30 seconds that the refusal asks for. The
    // approval is only needed by the third case.
    const { config, state, registry } = await prepare({
      actions: [{ ...NOTE, requiresApproval: true }],
      config: { abortSignal: AbortSignal.timeout(200) },
    });
    // Nobody ever answers this question, so the run ends only if the abort also reaches the wait
    // for approval.
    registry.setHITLAdapter({ requestApproval: () => new Promise(() => {}) });
    const result = await engine.run(config, state);
    expect(result).toMatchObject({ outcome: "cancelled", state: { writeActionCount: 0 } });
    // Whatever was paid stands in a step.
    const costs = result.journalSteps.map(({ cost = 0 }) => cost);
    // The costs of all steps have to add up to the run's total, compared to nine decimals because
    // of rounding in sums of fractions.
    expect(costs.reduce((sum, cost) => sum + cost, 0)).toBeCloseTo(result.state.accumulatedCost, 9);
  });

  it("has one result for each call, also for those that never began", async () => {
    const controller = new AbortController();
    const execute: ActionDefinition["execute"] = async (_input, { abortSignal }) => {
      // Aborts while the first tool is at work. As that tool is exclusive, the second has not
      // started by then.
      controller.abort();
      await wait(10_000, abortSignal);
    };
    reply({
      text: "I look.",
      calls: [callOf("slow_read"), callOf("weather_read")].flatMap(({ calls = [] }) => calls),
    });
    const { result, types } = await run({
      actions: [{ id: "slow.read", concurrencyPolicy: "exclusive", execute }, SKY],
      config: { abortSignal: controller.signal },
    });
    expect(result.outcome).toBe("cancelled");
    // The call that never began still gets an error and a duration of 0, so each call in the
    // journal has its result.
    expect(result.journalSteps[0]?.toolResults).toMatchObject([
      { toolName: "slow_read", error: expect.any(String) },
      {
        toolName: "weather_read",
        error: "Tool invocation aborted because the run was stopped",
        durationMs: 0,
      },
    ]);
    // The messages keep just the words: the stopped calls are not left there to wait for an
    // answer.
    expect(result.state.messages.at(-1)).toEqual({ role: "assistant", content: "I look." });
    expect(types()).toContain("agent.stream.aborted");
  });
});

describe("a run with a limited time", () => {
  const budgetConfig = { ...DEFAULT_RUN_BUDGET, maxWallClockMs: 300 };

  it("doesn't count how long its user takes to answer", async () => {
    reply(callOf("note_write"));
    const { config, state, registry } = await prepare({
      actions: [{ ...NOTE, requiresApproval: true }],
      config: { budgetConfig },
    });
    registry.setHITLAdapter({
      requestApproval: async (): Promise<HITLApprovalResponse> => {
        // Longer than the 300 ms that the run may take, so it can only complete if its clock
        // stands still meanwhile.
        await wait(500);
        return { status: "approved" };
      },
    });
    const result = await engine.run(config, state);
    expect(result).toMatchObject({
      outcome: "completed",
      state: { approvalEscalationCount: 1, writeActionCount: 1 },
    });
    // Slightly less than the 500 ms of the wait, as timers are not exact.
    expect(result.state.waitedMs).toBeGreaterThanOrEqual(490);
    expect(Object.values(result.journalSteps[0]?.approvals ?? {})).toEqual(["approved"]);
  });

  it("ends in the middle of an answer", async () => {
    reply({ text: "Once upon a time", ending: "never" });
    const { result, dataOf } = await run({ config: { budgetConfig } });
    expect(result.outcome).toBe("budget_exhausted");
    // The limit of 300 ms is told to the user as 1 minute. What the model had said stays in front
    // of the explanation.
    const answer = expect.stringMatching(/^Once upon a time\n\nI’ve stopped here, since .* 1 minute\./);
    expect(result.state.messages.at(-1)?.content).toEqual(answer);
    // The published text is the same as the message, so the explanation must be added before the
    // event is sent.
    expect(dataOf("agent.execution.completed")).toMatchObject([
      { "kestrune.run.stop_condition": "budget-exceeded", finalText: answer },
    ]);
  });
});

describe("An answer that ends too early says why", () => {
  // Joins all pieces of the stream to what the user has seen, to be compared with the message that
  // is kept.
  const told = ({ dataOf }: Awaited<ReturnType<typeof run>>) =>
    dataOf("agent:stream-chunk")
      .map(({ delta }) => delta)
      .join("");

  it.each([
    [{ maxSteps: 1 }, "I look.\n\nI’ve stopped here, since an answer may take no more than"],
    [{ maxToolCalls: 1 }, "I look.\n\nI’ve stopped here, since an answer may use tools no more than"],
    [{ dailyMaxUsd: 0 }, "I’ve stopped here, since all answers of one day may cost no more than $0.00"],
  ])("where it has reached a limit: %j", async (limits, words) => {
    // Words and a call in one reply: the run would go on after it if no limit stood in the way.
    reply({ text: "I look.", ...callOf("weather_read") });
    const budgetConfig = { ...DEFAULT_RUN_BUDGET, ...limits };
    const ended = await run({ actions: [SKY], config: { budgetConfig } });
    const { outcome, state } = ended.result;
    expect(outcome).toBe("budget_exhausted");
    expect(state.messages.at(-1)).toEqual({ role: "assistant", content: expect.stringContaining(words) });
    expect(told(ended).trim()).toBe(state.messages.at(-1)?.content);
  });

  it.each([
    [callOf("note_write"), "cancelled", "I was stopped here."],
    [callOf("note_write"), "failed_permanent", "I could not go on here."],
    [callOf("weather_read"), "cancelled", undefined],
  ] as const)("and what it had begun to change: %j, %s", async (first, outcome, reason) => {
    const controller = new AbortController();
    const replies: ModelReply[] = [first];
    // After the first reply the run is either stopped during the next request or refused there,
    // depending on the case. Both happen after the tool has been used.
    services.reply = () => {
      if (outcome === "cancelled" && replies.length === 0) controller.abort();
      return replies.shift() ?? { refusal: "wrong-key" };
    };
    const actions = [SKY, { ...NOTE, name: "Write Note" }];
    const { result } = await run({ actions, config: { abortSignal: controller.signal } });
    expect(result.outcome).toBe(outcome);
    const last = result.state.messages.at(-1);
    // The list shows the action's name, not its id. A run that has only read has nothing to list,
    // so no words are added and the tool's result stays last.
    if (reason) expect(last?.content).toBe(`${reason}\n\nI had already begun:\n\n- Write Note`);
    else expect(last?.role).toBe("tool");
  });

  it.each(["length", "content-filter"])("where its model has to stop: %s", async (reason) => {
    const model = modelThatStreams("gemini-3-pro", [...textParts("Once upon"), finish(reason)]);
    const ended = await run({ config: { model } });
    // The model breaking off is no failure of the run: it completes, and the explanation tells the
    // user why the answer is short.
    expect(ended.result.outcome).toBe("completed");
    expect(ended.result.state.messages.map(({ role }) => role)).toEqual(["user", "assistant"]);
    expect(told(ended)).toMatch(/^Once upon\n\nMy answer breaks off here, since/);
    expect(told(ended)).toBe(ended.result.state.messages.at(-1)?.content);
  });
});

describe("a run that fails", () => {
  it("is not one whose provider takes its requests a little later", async () => {
    // The refusal asks for one second of patience. The repeated request belongs to the same step,
    // so the journal has just one.
    reply({ refusal: "rate-limit", retryAfterSeconds: 1 }, { text: "Hello." });
    const { result } = await run();
    expect(result).toMatchObject({
      outcome: "completed",
      journalSteps: [{ modelResponse: { text: "Hello." } }],
    });
  });

  // The last entry is the text that has to stand last afterwards. Where the model has said
  // nothing, that is the user's own "Hello".
  it.each<[string, ModelReply, object, string?]>([
    [
      "whose key is refused",
      { refusal: "wrong-key" },
      { outcome: "failed_permanent", error: { kind: "wrong-key" } },
    ],
    [
      "whose provider fails in the middle of an answer",
      { text: "It", ending: "failed" },
      { journalSteps: [{ commitStatus: "rolled_back" }] },
      "It",
    ],
    ["whose model says nothing", { text: "" }, { outcome: "failed_permanent", error: { retryable: false } }],
  ])("says why, and keeps what was said: one %s", async (_case, answer, expected, said = "Hello") => {
    reply(answer);
    const { result, dataOf } = await run();
    expect(result).toMatchObject({ error: expect.any(Error), ...expected });
    expect(result.state.messages.at(-1)?.content).toBe(said);
    // Exactly one event: a failure must not be told twice.
    expect(dataOf("agent.execution.failed")).toHaveLength(1);
  });

  it.each([
    [SKY, true],
    [NOTE, false],
  ])("is only repeated where it has written nothing: %j", async (action, retryable) => {
    // The tool is used in the first step, and the second breaks off, so the failure comes after
    // the action has done its work.
    reply(callOf(String(action.id).replace(".", "_")), { text: "It", ending: "early" });
    const { result } = await run({ actions: [action] });
    // The outcome is the same for both. Only the error, by which a repetition is decided, turns to
    // not retryable after a write.
    expect(result).toMatchObject({
      outcome: "failed_transient",
      error: { code: "MODEL_ANSWER_CUT_OFF", retryable },
    });
  });

  it("undoes what can be undone, and leaves a receipt of that", async () => {
    const restored: unknown[] = [];
    const receipts: RunRecord[] = [];
    const actions: Partial<ActionDefinition>[] = [
      { id: "note.remove", sideEffectClass: "destructive", compensation: "note.restore" },
      {
        id: "note.restore",
        isCompensation: true,
        surfaces: ["internal"],
        sideEffectClass: "destructive",
        execute: async (input) => {
          restored.push(input);
          return {};
        },
      },
    ];
    const { config, state, registry, context } = await prepare({ actions });
    // Approves whatever is asked, so that no question holds up the run.
    registry.setHITLAdapter({ requestApproval: async () => ({ status: "approved" }) });
    const compensationRunner = new ActionCompensationRunner(registry, appContext());
    const saveStandaloneInvocation = vi.fn(async () => {});
    // The check inside makes the order count: the single call must have been recorded before the
    // receipt of the whole run.
    const save = async (receipt: RunRecord) => {
      // The history tells of it while the run goes on.
      expect(saveStandaloneInvocation).toHaveBeenCalledOnce();
      receipts.push(receipt);
    };
    const receiptStore = { save, saveStandaloneInvocation };
    const undoing = { ...config, compensationRunner, executionContext: context, receiptStore };
    // The removal succeeds, then the next request fails for good, which sets off the compensation.
    reply(callOf("note_remove", { id: 7 }), { refusal: "unknown-model" });
    const result = await engine.run(undoing, state);
    expect(result.compensation).toMatchObject({ kind: "undone", entries: [{ succeeded: true }] });
    // The restoring action was given the id of the note that was removed, and ran just once.
    expect(restored).toEqual([{ id: 7 }]);
    expect(receipts).toMatchObject([{ status: "failed-permanent", compensated: { outcome: "undone" } }]);
  });
});

it("A run is not lost with its receipt", async () => {
  reply({ text: "Hello." });
  // Both ways of saving fail, the single call's and the run's. The answer must still count as
  // completed.
  const save = () => Promise.reject(new Error("The disk is full"));
  const receiptStore = { save, saveStandaloneInvocation: save };
  expect((await run({ config: { receiptStore } })).result.outcome).toBe("completed");
});
