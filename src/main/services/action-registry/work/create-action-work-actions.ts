/*
 * Offers jobs of long work to callers as actions to get, list and cancel them. A handler asks for
 * the runtime, passes it the id or filter together with the invocation, and parses what comes back
 * through the job view, which drops the actor, result, metadata and idempotency key. Handlers run
 * inside one wrapper, which puts the code of a runtime error into its message. Nothing is kept
 * here between calls.
 */
import { z } from "zod";
import type { ActionDefinition } from "../action-definition.ts";
import { defineAction } from "../define-action.ts";
import { ACTION_WORK_STATUSES } from "./action-work-job.ts";
import type { ActionWorkRuntime } from "./action-work-runtime.ts";
import { ActionWorkRuntimeError } from "./action-work-runtime-error.ts";
import { DEFAULT_JOB_LIMIT } from "./action-work-store.ts";
import { ActionWorkJobViewSchema, toJobView } from "./action-work-views.ts";

const Id = z.string().min(1);

export const ActionWorkGetInputSchema = z.object({ jobId: Id });
export const ActionWorkGetOutputSchema = z.object({ job: ActionWorkJobViewSchema });
/**
 * A filter that is left out narrows nothing. The limit runs from 1 to DEFAULT_JOB_LIMIT, so a
 * caller can ask for fewer jobs than by default but not for more.
 */
export const ActionWorkListInputSchema = z.object({
  vaultId: Id.optional(),
  actionId: Id.optional(),
  status: z.enum(ACTION_WORK_STATUSES).optional(),
  invocationId: Id.optional(),
  limit: z.int().min(1).max(DEFAULT_JOB_LIMIT).optional(),
});
export const ActionWorkListOutputSchema = z.object({ jobs: z.array(ActionWorkJobViewSchema) });
export const ActionWorkCancelInputSchema = ActionWorkGetInputSchema;
export const ActionWorkCancelOutputSchema = ActionWorkGetOutputSchema;

/**
 * Spread first into each definition, so a field that a definition names after it wins.
 */
const COMMON = {
  domain: "action",
  vaultScoped: true,
  longRunning: false,
  idempotent: true,
  surfaces: ["in-app", "mcp", "cli", "internal"],
  tags: ["action-work", "job-management"],
  // An actor sees its own jobs, and people those of their agents, whatever its scope.
  dataScope: { kind: "custom" },
} as const;

/** Lets whoever has started long work follow it and cancel it. */
export function createActionWorkActions(getRuntime: () => ActionWorkRuntime): ActionDefinition[] {
  return [
    defineAction({
      ...COMMON,
      id: "action.work.get",
      name: "Get Action Work",
      description: "Get redacted action work job state for the active vault.",
      forPeople: { name: "Follow long work", purpose: "See how far long work has come" },
      sideEffectClass: "read",
      inputSchema: ActionWorkGetInputSchema,
      outputSchema: ActionWorkGetOutputSchema,
      // The runtime is asked for on execution, not when the actions are created, so one that is
      // bound later is still found. Since that happens inside the async callback, a failure to get
      // it also reaches namingCodes.
      execute: ({ jobId }, invocation) =>
        namingCodes(async () => ({ job: toJobView(await getRuntime().getJob(jobId, invocation)) })),
    }),
    defineAction({
      ...COMMON,
      id: "action.work.list",
      name: "List Action Work",
      description: "List redacted action work jobs for the active vault.",
      forPeople: { name: "List long work", purpose: "See which long work goes on, and how it has ended" },
      sideEffectClass: "read",
      isQuery: true,
      inputSchema: ActionWorkListInputSchema,
      outputSchema: ActionWorkListOutputSchema,
      execute: (filter, invocation) =>
        namingCodes(async () => ({ jobs: (await getRuntime().listJobs(filter, invocation)).map(toJobView) })),
    }),
    defineAction({
      ...COMMON,
      id: "action.work.cancel",
      name: "Cancel Action Work",
      description: "Request cancellation for a cancellable action work job.",
      forPeople: { name: "Stop long work", purpose: "Stop work that it has begun and that still goes on" },
      sideEffectClass: "write",
      inputSchema: ActionWorkCancelInputSchema,
      outputSchema: ActionWorkCancelOutputSchema,
      execute: ({ jobId }, invocation) =>
        namingCodes(async () => ({ job: toJobView(await getRuntime().cancelJob(jobId, invocation)) })),
    }),
  ];
}

// Of what an action throws, outside callers get the message alone.
async function namingCodes<Output>(work: () => Promise<Output>): Promise<Output> {
  try {
    // Without await here, a rejected promise would leave the function before the catch could see
    // it.
    return await work();
  } catch (error) {
    if (!(error instanceof ActionWorkRuntimeError)) throw error;
    // An error with code "missing-vault" and message "No vault" becomes "missing-vault: No vault".
    // It keeps its code and hands on the first error as the third argument. Wrapping a call twice
    // would name the code twice.
    throw new ActionWorkRuntimeError(error.code, `${error.code}: ${error.message}`, error);
  }
}
