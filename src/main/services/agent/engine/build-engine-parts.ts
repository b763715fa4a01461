/*
 * Builds the engine's collaborators from the options and wires them to each other by hand. The
 * stores, publisher, settlements and other shared objects come first and are gathered in a basis;
 * the runners are built on that basis, and the parts that deal with threads follow. Sharing single
 * instances is what connects the parts, so a second copy of one of them would cut its users off
 * from the state the others see. The result holds the basis, the runners and the thread parts side
 * by side.
 */
import { AgentStorage } from "../agents/agent-storage.ts";
import { ActionRegistryHITLAdapter } from "../approvals/action-registry-hitl-adapter.ts";
import { ErrorNotificationManager } from "../errors/error-notification-manager.ts";
import { openExpenses } from "../usage/open-expenses.ts";
import { WorkflowRegistry } from "../workflows/workflow-registry.ts";
import type { AgentEngineOptions } from "./agent-engine-options.ts";
import { buildJobRunner } from "./build-job-runner.ts";
import { BusPublisher } from "./bus-publisher.ts";
import { resolveCostPreviewThresholdUsd } from "./chat/resolve-cost-preview-threshold-usd.ts";
import { JobManager } from "./jobs/job-manager.ts";
import { LiveAnswers } from "./live-answers.ts";
import { openEngineStores } from "./open-engine-stores.ts";
import { ThreadAuthority } from "./thread-authority.ts";
import { ThreadSettlements } from "./thread-settlements.ts";
import { AssistantDirectory } from "./threads/assistant-directory.ts";
import { ConnectionAgentSettings } from "./threads/connection-agent-settings.ts";
import { ThreadDesk } from "./threads/thread-desk.ts";
import { ThreadEndings } from "./threads/thread-endings.ts";
import { ThreadFork } from "./threads/thread-fork.ts";
import { ThreadHistory } from "./threads/thread-history.ts";
import { ThreadSummaries } from "./threads/thread-summaries.ts";

/** Puts together whoever does the engine's work. */
export function buildEngineParts(options: AgentEngineOptions) {
  const { eventBus, executionStore, hitlManager, agentRegistry: registry } = options;
  // The default applies when `runMode` is undefined; an empty string would be kept.
  const { database, memoryDb, contextService, workspaces, runMode = "live" } = options;
  // Two databases are in play: these stores open on `memoryDb`, while agent storage and expenses
  // use `database`. The fork is handed both.
  const stores = openEngineStores(memoryDb);
  const { threadManager, messageStore } = stores;
  const storage = new AgentStorage(database);
  const publisher = new BusPublisher({ eventBus, registry, runMode });
  const settlements = new ThreadSettlements();
  const expenses = openExpenses(database);
  const workflows = new WorkflowRegistry();
  // The same registry goes to the runners and to the directory, so what is registered here is
  // known to both.
  workflows.registerAll(options.workflows ?? {});
  // Works on the same `executionStore` that `buildJobRunner` hands to the job runner, so both deal
  // with the same jobs.
  const jobManager = new JobManager(
    executionStore,
    new ErrorNotificationManager({ eventBus, hitlManager, autoCreateHITL: true }),
  );
  const authority = new ThreadAuthority({ threadManager, registry, storage });
  const answers = new LiveAnswers(eventBus);
  // Must satisfy `JobRunnerBasis`. It is spread over the options there, so the defaulted `runMode`
  // replaces a missing one.
  const basis = { runMode, stores, publisher, authority, settlements, answers, expenses, workflows };
  const runners = buildJobRunner(options, basis);

  // One instance serves the fork, desk, history and endings.
  const summaries = new ThreadSummaries({ messageStore, storage });
  // `settlements` has to be the object that the runners received through the basis, or the endings
  // would look at a different set.
  const ends = {
    jobStore: executionStore,
    jobs: jobManager,
    questions: hitlManager,
    settlements,
    workspaces,
    traces: options.traces,
  };
  return {
    ...basis,
    ...runners,
    jobManager,
    fork: new ThreadFork({
      stores,
      summaries,
      publisher,
      registry,
      expenses,
      authority,
      database,
      workspaces,
      approvals: new ActionRegistryHITLAdapter(hitlManager, eventBus, { contextService }),
      // Wrapped in a function, so the threshold is resolved at each call instead of being fixed
      // when the engine is built.
      resolveCostPreviewThresholdUsd: () => resolveCostPreviewThresholdUsd(contextService),
    }),
    directory: new AssistantDirectory({ registry, workflows }),
    connectionAgents: new ConnectionAgentSettings({ registry, storage }),
    desk: new ThreadDesk({ connection: memoryDb, threadManager, summaries, publisher }),
    history: new ThreadHistory(stores, summaries),
    endings: new ThreadEndings({ ...ends, stores, summaries, publisher }),
  };
}
