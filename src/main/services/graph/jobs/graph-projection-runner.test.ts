/*
 * Drives the runner with a job of two tasks and a mocked worker pool whose one answer each test
 * picks. The commit gate is a real one, so a task that kept it would get in the way of the next on
 * the same vault. The graph itself isn't touched: what counts is which status comes back and how
 * often the pool was asked.
 */
import { expect, it, vi } from "vitest";
import { tempJobs, VAULT_ID } from "../../augmentation/jobs/testing/temp-jobs.ts";
import { VaultCommitGate } from "../../vault/write-gate/vault-commit-gate.ts";
import { GraphProjectionRunner, type GraphProjectionRunnerParts } from "./graph-projection-runner.ts";

const deletion = {
  kind: "graph.deleted",
  sourceUids: [],
  importId: "import-1",
  vaultId: VAULT_ID,
  datastoreGuid: "notes",
  datasourceName: "markdown",
};

async function openJob(answer: object, payload: object = deletion) {
  // The second payload is a deletion whatever the test passes first, so by default the job holds
  // two of them.
  const { context, jobDb } = await tempJobs().createFilled([payload, deletion]);
  const runTask = vi.fn().mockResolvedValue(answer);
  const runner = new GraphProjectionRunner({
    connectionManager: { getDatabasePath: (name: string) => name },
    workerPool: { runTask },
    commitGate: new VaultCommitGate(),
    projected: { remember: async () => {} },
  } as unknown as GraphProjectionRunnerParts);
  const [first, second] = jobDb.getNextPendingTasks(2);
  return { context, runTask, runner, first: first!, second: second! };
}

it("looks once in a job for what deletions left behind", async () => {
  const result = { kind: "graph.deleted", retractedCount: 7, durationMs: 1 };
  const { context, runTask, runner, first, second } = await openJob({ success: true, result });
  expect(await runner.executeTask(context, first)).toMatchObject({ status: "completed" });
  expect(await runner.executeTask(context, second)).toMatchObject({ status: "completed" });
  // The first success marks the context as swept; the second task completes with a count of 0 and
  // never reaches the pool.
  expect(runTask).toHaveBeenCalledTimes(1);
});

it("fails a task that makes no sense without asking anybody", async () => {
  const { context, runTask, runner, first } = await openJob({ success: true }, { kind: "graph.added" });
  expect(await runner.executeTask(context, first)).toMatchObject({
    status: "failed",
    errorMessage: expect.stringContaining("invalid graph projection payload: "),
  });
  expect(runTask).not.toHaveBeenCalled();
});

it("lets others write when a task has failed or was cancelled", async () => {
  const failure = { success: false, error: { code: "TASK_FAILED", message: "disk full" } };
  const { context, runner, first } = await openJob(failure);
  const errorOf = () => runner.executeTask(context, first);
  expect(await errorOf()).toEqual({ status: "failed", errorMessage: "disk full" });
  // The same call again has to acquire the same vault, which works because the first one released
  // it in spite of its failure.
  expect(await errorOf()).toEqual({ status: "failed", errorMessage: "disk full" });
  // With the signal aborted, acquiring the gate is refused, hence the words "before dispatch".
  context.abortController.abort();
  const errorMessage = "Graph worker task cancelled before dispatch";
  expect(await errorOf()).toEqual({ status: "failed", errorMessage });
});
