/*
 * Tests two actions through their execute functions, with a registry or a logger from tempJobs.
 * The listing is tested for who gets to see jobs and for the shape of what they see. The clean-up
 * is tested to answer with an outcome in four situations, even where something it depends on
 * throws.
 */
import { expect, it, vi } from "vitest";
import { userContext } from "../../../database/testing/test-contexts.ts";
import { testInvocation } from "../../action-registry/testing/test-invocation.ts";
import { createListJobsAction, JobListResponseSchema, toJobView } from "./job-listing.ts";
import { createTempDbCleanupAction } from "./temp-db-cleanup-action.ts";
import { tempJobs, VAULT_ID } from "./testing/temp-jobs.ts";

it("shows the jobs of a vault to those who may enter it", async () => {
  const { registry, create } = tempJobs();
  const { jobId } = await create();
  // A spy around the registry's own list, which tells a refusal before the lookup from a list that
  // was emptied afterwards.
  const list = vi.fn(() => ({ jobs: registry.listJobs(VAULT_ID).map(toJobView) }));
  const { execute } = createListJobsAction(list);
  const ofOthers = testInvocation(userContext("vault-2b"));
  expect(await execute({ vaultId: VAULT_ID }, ofOthers)).toEqual({ jobs: [] });
  expect(list).not.toHaveBeenCalled();
  const context = userContext(VAULT_ID);
  context.updatePath("environment", "activeVaultId", VAULT_ID);
  const answer = await execute({ vaultId: VAULT_ID }, testInvocation(context));
  // Parsing drops keys that the schema doesn't name, so the two are only equal when the answer
  // holds nothing beyond them.
  expect(JobListResponseSchema.parse(answer)).toEqual(answer);
  expect(answer.jobs).toMatchObject([{ jobId, status: "pending", actorId: "ada" }]);
  expect(answer.jobs[0]).not.toHaveProperty("contextSnapshot");
  // No datastore is open to the AI here.
  const fromOutside = testInvocation(context, { surface: "mcp" });
  expect(await execute({ vaultId: VAULT_ID }, fromOutside)).toEqual({ jobs: [] });
});

/**
 * Throws at once instead of returning a rejected promise, so the action has to cope with that from
 * either dependency.
 */
const fail = () => {
  throw new Error("broken");
};

it.each([
  ["cleans the active vault", () => VAULT_ID, async () => 3, { ran: true, reaped: 3 }],
  ["rests without a vault", () => null, fail, { ran: false, reaped: 0, skipReason: "no-active-vault" }],
  ["gets over a failure", () => VAULT_ID, fail, { ran: false, reaped: 0, skipReason: "cleanup-threw" }],
  ["waits for the vaults", fail, fail, { ran: false, reaped: 0, skipReason: "active-vault-resolve-failed" }],
])("%s when databases of imports are cleaned up", async (_what, getActiveVaultId, cleanup, outcome) => {
  const { logger } = tempJobs();
  const { execute } = createTempDbCleanupAction({ cleanup, getActiveVaultId, logger });
  expect(await execute({}, testInvocation(userContext()))).toEqual(outcome);
});
