/*
 * Checks the runner with a one-step workflow in a real registry and pipeline, and with a mocked
 * publisher that records what is told. The cases cover success, an unknown workflow, failure,
 * cancellation, the message left after the last attempt, and an application that ends during the
 * run. What a step does is passed in as a function, so each case decides how it ends.
 */
import { expect, it, vi } from "vitest";
import { z } from "zod";
import { applicationDatabase } from "../../../../database/testing/application-database.ts";
import { tempVault } from "../../../../database/vault/testing/temp-vault.ts";
import type { AgentJob } from "../../jobs/agent-job.ts";
import { createSequentialPipeline } from "../../workflows/create-sequential-pipeline.ts";
import { WorkflowRegistry } from "../../workflows/workflow-registry.ts";
import type { EngineStores } from "../engine-stores.ts";
import { openEngineStores } from "../open-engine-stores.ts";
import { WorkflowRunner } from "./workflow-runner.ts";

/**
 * Has no threadId in its context, so nobody is waiting for an answer and the runner touches no
 * conversation. Cases that need one replace the metadata.
 */
const JOB: AgentJob = {
  id: "run-1",
  type: "workflow",
  source: "user",
  status: "running",
  priority: 0,
  retryCount: 0,
  maxRetries: 3,
  createdAt: 0,
  updatedAt: 0,
  input: { workflowId: "greet", input: { name: "Ada" } },
  metadata: { context: { vaultId: "vault-1" } },
};

/**
 * The empty stores do as long as the runner doesn't come to write into a conversation; a case that
 * expects a message passes real ones.
 */
function prepareWorkflow(work: (signal: AbortSignal) => unknown = () => {}, stores = {} as EngineStores) {
  const workflows = new WorkflowRegistry();
  const step = {
    id: "greet",
    description: "Greets",
    outputSchema: z.object({ greeting: z.string() }),
    inputSchema: z.object({ name: z.string() }),
    // Puts the input and the vault into the greeting, so the expected text proves that both have
    // reached the step through the runner. The work comes first and can throw or cancel before
    // there is a result.
    execute: async (input: unknown, context: unknown) => {
      const { vaultId, abortSignal } = context as { vaultId: string; abortSignal: AbortSignal };
      await work(abortSignal);
      return { greeting: `Hello ${(input as { name: string }).name} of ${vaultId}` };
    },
  };
  workflows.register("greet", createSequentialPipeline("greet", [step]));
  const publish = vi.fn();
  const database = { vault: tempVault } as never;
  return { publish, runner: new WorkflowRunner({ workflows, publisher: { publish }, stores, database }) };
}

it("runs a workflow and tells its steps and its result", async () => {
  const { publish, runner } = prepareWorkflow();
  await runner.executeWorkflowJob(JOB, new AbortController().signal);
  const place = { executionId: "run-1", stepId: "greet" };
  // Compares the whole list of calls, so an additional event or another order fails too. The
  // duration is measured and can't be foretold.
  expect(publish.mock.calls).toEqual([
    ["agent:step-started", place],
    ["agent:step-finished", { ...place, duration: expect.any(Number) }],
    [
      "agent:stream-complete",
      {
        executionId: "run-1",
        finishReason: "workflow_complete",
        content: '{"greeting":"Hello Ada of vault-1"}',
      },
    ],
  ]);
  // Without an input for the workflow, since the lookup fails before that would be read.
  const unknown = { ...JOB, input: { workflowId: "gone" } };
  await expect(runner.executeWorkflowJob(unknown, new AbortController().signal)).rejects.toThrow(
    "Workflow not found: gone",
  );
});

it("tells of no result when the workflow fails or is cancelled", async () => {
  const cancellation = new AbortController();
  // The first work throws nothing itself: it aborts the signal during the step, and the runner has
  // to notice that at the next event.
  for (const work of [
    () => cancellation.abort(),
    () => {
      throw new Error("Nobody is there");
    },
  ]) {
    const { publish, runner } = prepareWorkflow(work);
    await expect(runner.executeWorkflowJob(JOB, cancellation.signal)).rejects.toThrow();
    expect(publish.mock.calls.map(([type]) => type)).not.toContain("agent:stream-complete");
  }
});

it("says in the conversation that asked why there is no result, once nothing is tried again", async () => {
  // Real stores, because this case reads the conversation back to see what was written.
  const stores = openEngineStores((await applicationDatabase("memory")).connection);
  const { id: threadId } = await stores.threadManager.create({ agentId: "a", vaultId: "vault-1" });
  const { publish, runner } = prepareWorkflow(() => {
    throw new Error("Nobody is there");
  }, stores);
  const context = { vaultId: "vault-1", threadId, runExecutionId: "chat-1" };
  // Both rounds use the same thread. With 3 retries allowed, the count of 0 leaves more attempts,
  // so the conversation must still be empty; the count of 3 has used them up, and one message
  // gives the reason.
  for (const [retryCount, messages] of [
    [0, []],
    [3, [{ id: expect.any(String), content: expect.stringMatching(/couldn’t find out.*Nobody is there$/) }]],
  ] as const) {
    const job = { ...JOB, retryCount, metadata: { context } };
    await expect(runner.executeWorkflowJob(job, new AbortController().signal)).rejects.toThrow(
      "Nobody is there",
    );
    // An empty list matches only an empty conversation, as the lengths of arrays must agree. That
    // makes the first round a real check.
    expect(await stores.messageStore.getMessages(threadId)).toMatchObject(messages);
  }
  // Names two runs: the workflow by the id of its job, and the chat run that had asked for it.
  expect(publish).toHaveBeenLastCalledWith("agent:thread-updated", {
    threadId,
    lateAnswer: { executionId: "run-1", runExecutionId: "chat-1" },
  });
});

// Both endings must stay untold, as an interrupted job is to begin anew.
it.each([
  ["failed", () => Promise.reject(new Error("The model has ended"))],
  ["come to its result", async () => {}],
])("has not %s when it ends together with the application", async (_, work) => {
  const { publish, runner } = prepareWorkflow(work);
  // The retries are used up and a conversation is named, so a failure would be explained there if
  // the runner didn't wait.
  const job = { ...JOB, retryCount: 3, metadata: { context: { threadId: "thread-1" } } };
  const isEnding = Promise.withResolvers<void>();
  const floor = {
    yield: () => {},
    claim: () => {},
    // Gives a promise that stays pending, as if the floor were never held again, and signals at
    // the same moment that the runner has come to wait for it.
    whenHeld: () => new Promise<void>(() => isEnding.resolve()),
  };
  const run = runner.executeWorkflowJob(job, new AbortController().signal, floor);
  // The run itself hangs by design, so awaiting it alone would time out. The race goes on as soon
  // as the runner waits, or when it ends without waiting.
  await Promise.race([run, isEnding.promise]);
  expect(publish).not.toHaveBeenCalledWith("agent:stream-complete", expect.anything());
});
