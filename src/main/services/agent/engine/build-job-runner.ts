/*
 * Wires the parts that carry out jobs: one runner for chats, one for workflows, and a job runner
 * that hands each job to either of them. A turn keeper is shared between the chat runner and the
 * job runner, so both keep turns through the same object. What the job runner needs to know about
 * chats reaches it as callbacks, which bind the shared basis here.
 */
import type { ModelExpenses } from "../usage/model-expenses.ts";
import type { WorkflowRegistry } from "../workflows/workflow-registry.ts";
import type { AgentEngineOptions } from "./agent-engine-options.ts";
import type { BusPublisher } from "./bus-publisher.ts";
import { readChatJobInput } from "./chat/chat-job-input.ts";
import { ChatRunner } from "./chat/chat-runner.ts";
import { findLockedKey } from "./chat/find-locked-key.ts";
import type { EngineStores } from "./engine-stores.ts";
import { JobRunner } from "./jobs/job-runner.ts";
import type { LiveAnswers } from "./live-answers.ts";
import { ActionCompensationRunner } from "./steps/action-compensation-runner.ts";
import { StepEngine } from "./steps/step-engine.ts";
import type { ThreadAuthority } from "./thread-authority.ts";
import type { ThreadSettlements } from "./thread-settlements.ts";
import { WorkflowRunner } from "./threads/workflow-runner.ts";
import { explainInterruption } from "./turns/explain-interruption.ts";
import { TurnKeeper } from "./turns/turn-keeper.ts";

/**
 * The caller creates these objects and goes on using them, so they are passed along as they are,
 * not copied.
 */
export interface JobRunnerBasis {
  /**
   * Required here although the engine options may omit it: the caller has already filled in the
   * default.
   */
  readonly runMode: string;
  readonly stores: EngineStores;
  readonly publisher: BusPublisher;
  readonly authority: ThreadAuthority;
  readonly settlements: ThreadSettlements;
  readonly answers: LiveAnswers;
  readonly expenses: ModelExpenses;
  readonly workflows: WorkflowRegistry;
}

/** Puts together whoever answers messages and runs workflows. */
export function buildJobRunner(options: AgentEngineOptions, basis: JobRunnerBasis) {
  const { agentRegistry: registry, executionStore: store, whenSecretsOpen } = options;
  const { actionRegistry, database } = options;
  const turnKeeper = new TurnKeeper({ ...basis, database, runArtifacts: store });
  // Later entries win: the basis overrides options of the same name, and the entries listed after
  // it override both.
  const chats = new ChatRunner({
    ...options,
    ...basis,
    registry,
    turnKeeper,
    threads: basis.authority,
    stepEngine: new StepEngine(),
    compensationRunner: new ActionCompensationRunner(actionRegistry, database.context),
  });
  const workflowRunner = new WorkflowRunner({ ...basis, database });
  const jobRunner = new JobRunner({
    ...basis,
    store,
    turnKeeper,
    // Awaiting the turn keeper lets a failure reach the job runner, while `void` drops the result,
    // so the callback resolves to nothing.
    keepQuestion: async (job) =>
      void (await turnKeeper.persistQuestion({ executionId: job.id, ...readChatJobInput(job) })),
    explainInterruption: (job, actionNames) => explainInterruption(basis, job, actionNames),
    // Gives the check the same authority over threads that the chat runner works with.
    findObstacle: (job) => findLockedKey({ registry, threads: basis.authority, whenSecretsOpen }, job),
    executors: {
      // Both executors pass on `signal` and `floor` unchanged. Calling through an arrow function
      // keeps the runner as `this`.
      chat: (job, signal, floor) => chats.executeChatJob(job, signal, floor),
      workflow: (job, signal, floor) => workflowRunner.executeWorkflowJob(job, signal, floor),
    },
  });
  // The workflow runner is not handed out; its jobs go through `jobRunner`.
  return { turnKeeper, chats, jobRunner };
}
