/*
 * Follows the tools of a run from the registry to the request that a provider gets. Each call of
 * prepare starts vault actions of its own and adds 30 weather actions, while the model services
 * and the providers are started once and shared. The first group reads plans while tools are
 * loaded, called and made to give room. The second sends a request through the SDK and compares
 * what arrived with the plan. As reply and requests belong to the shared services, a test has to
 * set or empty them before it relies on them.
 */
import { generateText, isStepCount, type ToolSet } from "ai";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import type { PlainRecord } from "../../../../../shared/values.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { testAction } from "../../action-registry/testing/test-action.ts";
import { AGENT, startVaultActions } from "../../block-navigation/testing/start-vault-actions.ts";
import { createVaultActions } from "../../vault-query/create-vault-actions.ts";
import type { ProviderManager } from "../providers/provider-manager.ts";
import { createTestProviders } from "../testing/create-test-providers.ts";
import { ModelServices } from "../testing/model-services.ts";
import { prepareRunTools, type RunToolsRequest } from "./prepare-run-tools.ts";
import { TOOL_SEARCH_TOOL_NAME } from "./search/tool-search-tool.ts";

OTelLoggerFactory.setLogLevel("error");

/**
 * Empty lists set no limit, so all the weather actions take part.
 */
const AGENT_WITH_ALL = { config: { toolIds: [], searchableToolIds: [] }, tools: {}, searchableTools: {} };

let services: ModelServices;
let providers: ProviderManager;

beforeAll(async () => {
  // The providers are made from the running services, so these have to start first.
  services = await ModelServices.start();
  providers = createTestProviders(services);
  await providers.ensureProvidersInitialized();
});
afterAll(() => services.close());

/** The tools of a run over a real vault, with many further actions beside those of the vault. */
async function prepare(request: Partial<RunToolsRequest> = {}) {
  const { registry, addBlock } = await startVaultActions((parts) => createVaultActions(parts));
  // Stations 10 to 39, enough of them for searching to begin. Two digits each keep the sorted
  // names in the order of their numbers.
  for (let number = 10; number < 40; number += 1) {
    registry.register(testAction({ id: `weather.station${number}`, description: `Reads station ${number}` }));
  }
  const tools = await prepareRunTools(registry, {
    agent: AGENT_WITH_ALL,
    context: AGENT.ctx,
    runExecutionId: "run-1",
    provider: "google",
    modelId: "gemini-3-pro",
    ...request,
  });
  return { tools, addBlock };
}

describe("the tools of a run", () => {
  it("are shown in part, found by searching, and stay once they are found", async () => {
    const { tools } = await prepare();
    const first = tools.compilePlan();
    expect(first).toMatchObject({ strategy: "portable-local", metaToolNames: [TOOL_SEARCH_TOOL_NAME] });
    // One of the 21 visible tools is the search tool, which does not count as executable. As
    // nothing is loaded yet, the 20 eager ones are all that can be called.
    expect(first.summary).toMatchObject({
      eagerCount: 20,
      loadedCount: 0,
      visibleCount: 21,
      executableCount: 20,
    });
    expect(first.visibleToolNames).toContain("vault_search_lexical");
    expect(first.executableToolNames).not.toContain("weather_station39");

    // The unknown id is recorded too, but a plan passes over ids that it finds no entry for.
    tools.load(["weather.station39", "weather.unknown"]);
    tools.load(["weather.station38"]);
    // vault_search_lexical stays even with no room for eager tools. Loaded ids come in the order
    // of finding, 39 before 38, whereas the names of tools are sorted.
    const next = tools.compilePlan({ eagerToolCount: 0 });
    expect(next.loadedActionIds).toEqual(["weather.station39", "weather.station38"]);
    expect(next.executableToolNames).toEqual([
      "vault_search_lexical",
      "weather_station38",
      "weather_station39",
    ]);
    expect(next.deferredCatalog.map(({ actionId }) => actionId)).not.toContain("weather.station39");
  });

  it("are all shown where they are few, and never more than the agent's own choice", async () => {
    // The two lists together bound the catalog: just these two actions are left of all that are
    // registered.
    const config = { toolIds: ["vault.search.lexical"], searchableToolIds: ["weather.station10"] };
    const { tools } = await prepare({ agent: { ...AGENT_WITH_ALL, config } });
    const plan = tools.compilePlan();
    expect(plan.decision).toMatchObject({ strategy: "all-eager", fallbackReason: "small-catalog" });
    expect(plan.visibleToolNames).toEqual(["vault_search_lexical", "weather_station10"]);
    // Actions outside the choice must not slip in as tools without a catalog entry.
    expect(plan.legacyToolNames).toEqual([]);
  });

  it("can all be searched for where the agent is limited to some, and make room however few they are", async () => {
    const toolIds = ["vault.search.lexical", "weather.station10", "weather.station11", "weather.station12"];
    const { tools } = await prepare({
      agent: { ...AGENT_WITH_ALL, config: { toolIds, searchableToolIds: [] } },
    });
    expect(tools.compilePlan()).toMatchObject({ strategy: "all-eager", summary: { visibleCount: 4 } });
    // Giving a number of eager tools also sets activationToolCount to 0, so that even four tools
    // are split, two shown and two deferred.
    const fewer = tools.compilePlan({ eagerToolCount: 2 });
    expect(fewer.visibleToolNames).toEqual([
      TOOL_SEARCH_TOOL_NAME,
      "vault_search_lexical",
      "weather_station10",
    ]);
    expect(fewer.deferredCatalog).toHaveLength(2);
    // The new run takes over the plan's settings and shows the same without being given a limit.
    expect(tools.beginningWith(fewer).compilePlan().visibleToolNames).toEqual(fewer.visibleToolNames);

    tools.load(["weather.station11"]);
    tools.load(["weather.station12", "weather.station10"]);
    // There is room for two. The latest search goes first, so 12 and 10 stay and 11 has to leave.
    const latest = tools.compilePlan({ eagerToolCount: 0, loadedToolCount: 2 });
    expect(latest.loadedActionIds).toEqual(["weather.station12", "weather.station10"]);
    // vault_search_lexical was not found by a search and is passed over. The call puts 11 in
    // front, followed by 12, and 10 falls out. The result keeps the order of first finding, 11
    // before 12.
    tools.noteCalls(["weather_station11", "vault_search_lexical"]);
    const inUse = tools.compilePlan({ eagerToolCount: 0, loadedToolCount: 2 });
    expect(inUse.loadedActionIds).toEqual(["weather.station11", "weather.station12"]);
  });

  it("let a model search the vault and answer from what it reads", async () => {
    const { tools, addBlock } = await prepare();
    addBlock("The kestrel hovers above the meadow");
    // The prompt lacks the words "hovers above", so they can only come from the vault. The first
    // request is answered with a call, and the one that carries its result with text.
    services.reply = ({ sent }) =>
      sent.includes("hovers above")
        ? { text: "It hovers." }
        : { calls: [{ name: "vault_search_lexical", input: { query: "kestrel" } }] };
    const { text } = await generateText({
      model: providers.getProvider("gemini-3-pro"),
      tools: tools.compilePlan().modelTools as ToolSet,
      prompt: "What does the kestrel do?",
      stopWhen: isStepCount(3),
    });
    expect(text).toBe("It hovers.");
    // What tools return for the application's own use must not reach the model.
    expect(services.requests.at(-1)?.sent).not.toMatch(/_meta|invocationReceipt/);
  });
});

describe("a provider's own search for tools", () => {
  async function send(
    request: Partial<RunToolsRequest> & { readonly provider: string; readonly modelId: string },
  ) {
    const { tools } = await prepare(request);
    const plan = tools.compilePlan();
    // Requests of earlier tests would otherwise stand first, and index 0 below would not be this
    // call.
    services.requests.length = 0;
    services.reply = () => ({ text: "Hello." });
    await generateText({
      model: providers.getProvider(request.modelId),
      tools: plan.modelTools as ToolSet,
      prompt: "Hello",
    });
    const sent = services.requests[0]?.body.tools as readonly PlainRecord[];
    return { plan, sent, deferred: sent.filter((tool) => tool.defer_loading === true).length };
  }

  it.each([
    ["bm25", "anthropic-native-bm25", "tool_search_tool_bm25_20251119"],
    ["regex", "anthropic-native-regex", "tool_search_tool_regex_20251119"],
  ] as const)("is used with Anthropic: %s", async (anthropicMode, strategy, type) => {
    const model = { provider: "anthropic", modelId: "claude-sonnet-4-6" };
    const { plan, sent, deferred } = await send({ ...model, toolSearch: { anthropicMode } });
    expect(plan.strategy).toBe(strategy);
    expect(sent).toContainEqual(expect.objectContaining({ type }));
    expect(deferred).toBe(plan.deferredCatalog.length);
    // Deferred tools can be called as well, since the provider's model finds them within the call.
    // With the portable search, station 39 was not executable before it was loaded.
    expect(plan.executableToolNames).toContain("weather_station39");
  });

  it("is used with OpenAI where the run has a model that can search", async () => {
    const model = { provider: "openai", modelId: "gpt-5.5" };
    const { plan, sent, deferred } = await send({ ...model, openaiResponsesModelActive: true });
    expect(plan.strategy).toBe("openai-client");
    expect(sent).toContainEqual(expect.objectContaining({ type: "tool_search", execution: "client" }));
    expect(deferred).toBe(plan.deferredCatalog.length);
    // The same model without openaiResponsesModelActive gets the search tool as an ordinary
    // function.
    const portable = await send(model);
    expect(portable.plan.decision).toMatchObject({
      strategy: "portable-local",
      fallbackReason: "responses-model-required",
      requiresResponsesModel: true,
    });
    expect(portable.sent).toContainEqual(
      expect.objectContaining({ type: "function", name: TOOL_SEARCH_TOOL_NAME }),
    );
  });
});
