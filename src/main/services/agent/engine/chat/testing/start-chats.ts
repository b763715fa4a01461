/*
 * Wires a ChatRunner for a test, with a vault, databases and an event bus to go with it. Requests
 * to models go to ModelServices, whose reply a test can set and whose requests it can read. The
 * returned ask puts a question to the runner directly, without a job manager, and what is
 * published on the bus meanwhile gathers in events.
 */
import { onTestFinished, vi } from "vitest";
import type { StreamChatRequest } from "../../../../../../../shared/agent/stream-chat.ts";
import type { BusEvent } from "../../../../../core/event-bus/bus-event.ts";
import { CentralEventBus } from "../../../../../core/event-bus/central-event-bus.ts";
import { DatabaseAPI } from "../../../../../database/database-api.ts";
import { tempActorsDatabase } from "../../../../../database/testing/temp-actors-database.ts";
import { agentContext, appContext, userContext } from "../../../../../database/testing/test-contexts.ts";
import { startVaultActions, VAULT } from "../../../../block-navigation/testing/start-vault-actions.ts";
import { createVaultActions } from "../../../../vault-query/create-vault-actions.ts";
import { DEFAULT_AGENT_ID } from "../../../agents/agent-configuration.ts";
import { AgentRegistry } from "../../../agents/agent-registry.ts";
import { AgentStorage } from "../../../agents/agent-storage.ts";
import { DailySpendTracker } from "../../../budgets/daily-spend-tracker.ts";
import { openConversation } from "../../../memory/history/testing/open-conversation.ts";
import { ThreadManager } from "../../../memory/threads/thread-manager.ts";
import { createTestProviders } from "../../../testing/create-test-providers.ts";
import { ModelServices } from "../../../testing/model-services.ts";
import { ModelExpenses } from "../../../usage/model-expenses.ts";
import { UsageTracker } from "../../../usage/usage-tracker.ts";
import { BusPublisher } from "../../bus-publisher.ts";
import { LiveAnswers } from "../../live-answers.ts";
import { openEngineStores } from "../../open-engine-stores.ts";
import { StepEngine } from "../../steps/step-engine.ts";
import { ThreadAuthority } from "../../thread-authority.ts";
import { TurnKeeper } from "../../turns/turn-keeper.ts";
import { ChatRunner } from "../chat-runner.ts";
import type { ChatRunnerParts } from "../chat-runner-parts.ts";

/** A conversation over a real vault, with a stand-in for the providers of models. */
export async function startChats(
  details: Partial<ChatRunnerParts> = {},
  providerParts: Parameters<typeof createTestProviders>[1] = {},
) {
  const services = await ModelServices.start();
  onTestFinished(() => services.close());
  const vault = await startVaultActions((parts) => createVaultActions(parts));
  const conversation = await openConversation(DEFAULT_AGENT_ID);
  const { connection, threadId } = conversation;
  const actors = await tempActorsDatabase();
  const storage = new AgentStorage(actors);
  const registry = new AgentRegistry({ providers: createTestProviders(services, providerParts), storage });
  await registry.initialize();
  await registry.getProviderManager().ensureProvidersInitialized();
  // Setting up the providers may already have sent requests. They are dropped, so that requests[0]
  // belongs to the first question.
  services.requests.length = 0;

  const events: BusEvent[] = [];
  const eventBus = new CentralEventBus();
  // Subscribed before the other parts get the bus, so that events misses nothing they publish.
  eventBus.subscribe((event) => void events.push(event));
  const answers = new LiveAnswers(eventBus);
  const threadManager = new ThreadManager(connection);
  const publisher = new BusPublisher({ eventBus, registry, runMode: "live" });
  const stores = openEngineStores(connection);
  // A database in details replaces this one for the runner only; the turn keeper below still works
  // with this one.
  const database = new DatabaseAPI(appContext(), vault.parts.dbInfra);
  const turnKeeper = new TurnKeeper({ stores, publisher, answers, database });
  // The spy still calls the real method, so answers are kept as usual while a test watches the
  // calls. It sits on the same object that the runner is given.
  const persistChatResult = vi.spyOn(turnKeeper, "persistChatResult");
  const runner = new ChatRunner({
    eventBus,
    runMode: "live",
    registry,
    actionRegistry: vault.registry,
    publisher,
    stores,
    answers,
    threads: new ThreadAuthority({ threadManager, registry, storage }),
    database,
    stepEngine: new StepEngine(),
    turnKeeper,
    expenses: new ModelExpenses(new UsageTracker(actors), new DailySpendTracker()),
    contextService: {
      getActiveUserContext: async () => userContext(VAULT),
      // The order of the parameters is that of the call in createAgentContext. Only the trust
      // level and the scope are used, and the vault is fixed. The scope has to be written into the
      // context here, as agentContext isn't given it.
      async getAgentContext(_id, _name, trustLevel, _ownerId, _vaultId, datastoreScope) {
        const context = agentContext(trustLevel, VAULT);
        context.updatePath("capabilities", "data", "datastoreScope", datastoreScope);
        return context;
      },
    },
    ...details,
  });
  /** Has a message answered, as the same job when it is tried again. */
  const ask = (
    prompt: string,
    request: Partial<StreamChatRequest> = {},
    signal = new AbortController().signal,
  ) => {
    // The id comes from the words alone: asking "Where is it?" twice gives "job:Where is it?" both
    // times. Separate questions in one test therefore need different words.
    const id = `job:${prompt}`;
    answers.begin(id);
    // What is in request comes last, so it can also replace the thread, the vault or the prompt.
    // The id keeps the words of the first argument.
    const input = { threadId, vaultId: VAULT, prompt, ...request };
    return runner.executeChatJob({ id, input }, signal);
  };
  // The registry of agents goes out as agents, because vault already brings a registry, that of
  // the actions.
  return {
    ...vault,
    ...conversation,
    stores,
    answers,
    threadManager,
    agents: registry,
    services,
    eventBus,
    events,
    persistChatResult,
    runner,
    ask,
  };
}
