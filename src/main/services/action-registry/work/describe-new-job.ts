/*
 * Builds the record of a new job from its descriptor, its input and the invocation, without
 * storing it. A missing vault or unfit metadata is refused before an id is made. The same job
 * fields then go into both the record and its context receipt, so the two agree, and the receipt
 * travels in the job's metadata.
 */
import { randomUUID } from "node:crypto";
import { z } from "zod";
import { buildActionWorkContextReceipt } from "../../agent/memory/receipts/build-action-work-context-receipt.ts";
import { buildPrivateRuntimeScopeSnapshot } from "../../agent/memory/receipts/build-private-runtime-scope-snapshot.ts";
import {
  type ActionWorkContext,
  type ActionWorkDescriptor,
  requiresCorrelation,
} from "./action-work-descriptor.ts";
import { ActionWorkRuntimeError } from "./action-work-runtime-error.ts";
import type { NewActionWorkJob } from "./action-work-store.ts";

/**
 * Values must be JSON, so a function or a bigint fails the parse. Having no metadata at all is
 * fine.
 */
const MetadataSchema = z.record(z.string(), z.json()).optional();

/** The record with which a piece of work begins. */
export function describeNewJob(
  descriptor: ActionWorkDescriptor,
  input: unknown,
  actionContext: ActionWorkContext,
): NewActionWorkJob {
  const { actionId, executionMode, persistenceMode } = descriptor;
  const { ctx, executionId, surface } = actionContext;
  const vaultId = ctx.environment.activeVaultId;
  if (!vaultId) {
    throw new ActionWorkRuntimeError("missing-vault", `Action-work '${actionId}' requires an active vault`);
  }
  const metadata = MetadataSchema.safeParse(descriptor.metadata);
  if (!metadata.success) {
    const message = `Action-work '${actionId}' declares metadata that can't be stored`;
    throw new ActionWorkRuntimeError("invalid-descriptor", message, metadata.error);
  }
  const jobId = randomUUID();
  const idempotencyKey = descriptor.idempotencyKey?.(input, actionContext);
  const job = {
    jobId,
    actionId,
    vaultId,
    actorId: ctx.actorId,
    actorType: ctx.type,
    surface,
    // Work that may come from outside any invocation stands for itself.
    invocationId: executionId ?? jobId,
    executionMode,
    persistenceMode,
    idempotencyKey,
  };
  // Receipt and recovery snapshot carry this same id, which ties them together and to the job: job
  // "j1" gives "workflow-snapshot:j1".
  const snapshotId = `workflow-snapshot:${jobId}`;
  const { datastoreScope } = ctx.capabilities.data;
  const workflowContextSnapshot = buildActionWorkContextReceipt({
    ...job,
    snapshotId,
    datastoreScope,
    input,
    runExecutionId: actionContext.runExecutionId,
    resultSinkTypes: descriptor.resultSinks.map(({ type }) => type),
    requiresInvocationCorrelation: requiresCorrelation(descriptor),
  });
  const workflowContextRecovery = buildPrivateRuntimeScopeSnapshot({ snapshotId, vaultId, datastoreScope });
  // The two context entries come after the descriptor's metadata, so they win over entries of the
  // same name. Where there is no recovery snapshot, its key is left out.
  return {
    ...job,
    metadata: {
      ...metadata.data,
      workflowContextSnapshot,
      ...(workflowContextRecovery && { workflowContextRecovery }),
    },
  };
}
