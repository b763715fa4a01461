/*
 * Gathers the ids, modes and actor of a request for action work into one nested object. Ids of the
 * snapshot, the invocation and the vault go in as they come, while result sink types, the action
 * id and the idempotency key are also or only kept as digests. The input passes through
 * summarizeActionInput, and the datastore scope is turned into scope params and then into an
 * authority by buildScopeAuthority. Nothing is stored here; apart from the clock, the result
 * follows from the request.
 */
import type { DatastoreScope } from "../../../../database/context/datastore-scope.ts";
import { canonicalJson } from "../canonical-json.ts";
import { digestOf } from "../digest.ts";
import { buildScopeAuthority } from "../scope/build-scope-authority.ts";
import { toScopeParams } from "../scope/scope-params.ts";
import { summarizeActionInput } from "./summarize-action-input.ts";

export interface ActionWorkContextRequest {
  readonly snapshotId: string;
  readonly actionId: string;
  readonly invocationId: string;
  readonly actorId: string;
  readonly actorType: string;
  readonly vaultId: string;
  readonly input: unknown;
  /**
   * Decides two values of the receipt: "model" and "agentic" give the provider "chosen-by-action",
   * and "durable" gives the recovery strategy "ask-again-from-job". Any other mode gives "none"
   * and "ask-again".
   */
  readonly executionMode: string;
  readonly persistenceMode: string;
  readonly requiresInvocationCorrelation: boolean;
  readonly jobId?: string;
  readonly runExecutionId?: string;
  /**
   * Only a missing time is replaced by the present one, so 0 is kept.
   */
  readonly createdAt?: number;
  readonly surface?: string;
  /**
   * Hashed as a sorted copy, so ["b", "a"] and ["a", "b"] share a hash. Duplicates still count:
   * ["a", "a"] has a count of 2.
   */
  readonly resultSinkTypes?: readonly string[];
  /**
   * An empty key is treated as no key, and its hash is null.
   */
  readonly idempotencyKey?: string;
  readonly datastoreScope?: DatastoreScope;
}

/**
 * Taken from the builder's return value, so a change to the object there changes this type for
 * whoever uses it.
 */
export type ActionWorkContextReceipt = ReturnType<typeof buildActionWorkContextReceipt>;

const MODES_WITH_MODEL = ["model", "agentic"];

/** The circumstances under which long work was asked for, without anything that the user has written or chosen. */
export function buildActionWorkContextReceipt(request: ActionWorkContextRequest) {
  const { snapshotId, actionId, invocationId, jobId, runExecutionId, datastoreScope } = request;
  const { actorId, actorType, vaultId, executionMode, persistenceMode, idempotencyKey } = request;
  const { resultSinkTypes = [], requiresInvocationCorrelation } = request;
  // An absent or empty jobId or runExecutionId leaves out its key altogether instead of setting it
  // to undefined. The authority gets no requested params, so a scope that sets a project,
  // datastores or another limit is recorded as "narrowed", not "selected".
  return {
    version: 1,
    snapshotId,
    assemblyId: `workflow:${snapshotId}`,
    actionId,
    invocationId,
    ...(jobId && { jobId }),
    ...(runExecutionId && { runExecutionId }),
    createdAt: request.createdAt ?? Date.now(),
    actor: { actorId, actorType },
    vault: { vaultId },
    workflow: {
      kind: "action-work",
      surface: request.surface ?? null,
      executionMode,
      persistenceMode,
      resultSinkCount: resultSinkTypes.length,
      resultSinkTypesHash: digestOf(canonicalJson([...resultSinkTypes].sort())),
    },
    selectedInputs: summarizeActionInput(request.input),
    modelContext: {
      executionMode,
      modelProvider: MODES_WITH_MODEL.includes(executionMode) ? "chosen-by-action" : "none",
      providerEndpoint: "omitted",
      providerSecrets: "omitted",
    },
    toolContext: { actionIdHash: digestOf(actionId), toolSchema: "omitted", toolNames: "omitted" },
    scopeAuthority: buildScopeAuthority({
      effectiveScopeParams: datastoreScope && toScopeParams(datastoreScope),
      datastoreScope,
    }),
    recovery: {
      canRecover: false,
      strategy: executionMode === "durable" ? "ask-again-from-job" : "ask-again",
      requiresInvocationCorrelation,
      idempotencyKeyHash: idempotencyKey ? digestOf(idempotencyKey) : null,
    },
    redaction: {
      rawInput: "omitted",
      selectedBlockIds: "hashed",
      optionValues: "hashed",
      rawScopeIds: "omitted",
      toolSchema: "omitted",
      toolNames: "omitted",
      promptText: "omitted",
    },
  } as const;
}
