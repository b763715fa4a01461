/*
 * Takes one tool call of a model from raw arguments to a result the model can read. The arguments
 * get the run's vault, are checked against its datastores, and go to the registry unless that
 * check turns them down; what comes back is put in words for the model and recorded in a receipt.
 * A call yields two views: the result goes back to the model, the outcome to those who follow the
 * run, and the two differ when no receipt can be made. Exceptions on the way become failed
 * answers.
 */
import { randomUUID } from "node:crypto";
import { isRecord } from "../../../../../../shared/values.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { ExecutionContext } from "../../../../database/context/execution-context.ts";
import type { ActionRegistry } from "../../../action-registry/action-registry.ts";
import type { ActionFailureResult, ActionResult } from "../../../action-registry/action-result.ts";
import { explainUndoneChange, tellUndoneChange } from "../../../action-registry/explain-undone-change.ts";
import type { DataScopeVerdict } from "../../../action-registry/gates/enforce-action-data-scope.ts";
import type { PreparedActionDefinition } from "../../../action-registry/prepare-action-definition.ts";
import { thereIsNoDatastore } from "../../../action-registry/there-is-no.ts";
import { scopeToOpenSources } from "../../../reading-scope/scope-to-open-sources.ts";
import { applyReceiptInputSanitizer } from "../../../receipts/apply-receipt-input-sanitizer.ts";
import { applyReceiptOutputSanitizer } from "../../../receipts/apply-receipt-output-sanitizer.ts";
import { emitInvocationReceipt } from "../../../receipts/emit-invocation-receipt.ts";
import type { InvocationReceipt } from "../../../receipts/invocation-receipt.ts";
import { ReceiptConstructionError } from "../../../receipts/receipt-construction-error.ts";
import { toReadableJson } from "../../../receipts/receipt-value.ts";
import type { HasTool } from "../../../vault-query/reading/tell-part.ts";
import { narrowBridgedInputToDatastoreScope } from "./narrow-bridged-input-to-datastore-scope.ts";
import {
  type BridgedToolOutcome,
  explainOutcome,
  publishBridgedToolResult,
} from "./publish-bridged-tool-result.ts";
import { type BridgedToolResult, renderToolFailure, renderToolResult } from "./render-tool-result.ts";

// Whatever a model sends, its calls come from here.
const SURFACE = "in-app";

export interface ToolCallOptions {
  readonly toolCallId: string;
  readonly abortSignal?: AbortSignal | undefined;
}

interface Call extends ToolCallOptions {
  readonly action: PreparedActionDefinition;
  readonly input: unknown;
  readonly startedAt: number;
  readonly hasTool: HasTool;
}

type FailedOutcome = Exclude<BridgedToolOutcome, { kind: "success" }>;

/**
 * The outcome is what the run hears, the result what the model reads.
 */
interface Answer {
  readonly outcome: BridgedToolOutcome;
  readonly result: BridgedToolResult;
}

/** Calls actions for the model of one run, through all their gates, and tells the run what came of it. */
export class BridgedToolCaller {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.agent.tools.action-registry-bridge");
  readonly #registry: Pick<ActionRegistry, "invoke">;
  readonly #context: ExecutionContext;
  readonly #runExecutionId: string | undefined;
  readonly #hasTool: HasTool;

  constructor(
    registry: Pick<ActionRegistry, "invoke">,
    context: ExecutionContext,
    { runExecutionId, hasTool }: { readonly runExecutionId?: string | undefined; readonly hasTool: HasTool },
  ) {
    this.#registry = registry;
    this.#context = context;
    this.#runExecutionId = runExecutionId;
    this.#hasTool = hasTool;
  }

  /** Never fails: the model reads why there is no result. */
  async call(
    action: PreparedActionDefinition,
    args: unknown,
    options: ToolCallOptions,
  ): Promise<BridgedToolResult> {
    const startedAt = Date.now();
    const input = this.#withVault(action, args);
    const call = { ...options, action, input, startedAt, hasTool: this.#hasTool };
    // Being async, #answer turns even a synchronous throw into a rejection, so this one catch
    // covers narrowing, invoking and the receipt. A call that threw is still published below.
    const { outcome, result } = await this.#answer(call).catch((error: unknown) =>
      fail({ kind: "thrown", error }),
    );
    // The clock may be set back during a call, so the duration is kept from going below zero.
    publishBridgedToolResult({
      runExecutionId: this.#runExecutionId,
      actionId: action.id,
      toolCallId: options.toolCallId,
      durationMs: Math.max(Date.now() - startedAt, 0),
      outcome,
    });
    return result;
  }

  // The vault comes from the run, whatever the model says.
  #withVault({ vaultScoped }: PreparedActionDefinition, args: unknown): unknown {
    // A model may send no arguments at all; an empty object still gives the vault id a place to
    // go. Input that is no record passes unchanged, for the action's own check to judge.
    const input = args ?? {};
    if (!vaultScoped || !isRecord(input)) return input;
    // Written after the spread, the run's id replaces one that the model sent.
    return { ...input, vaultId: this.#context.environment.activeVaultId };
  }

  async #answer(asked: Call): Promise<Answer> {
    const { datastoreScope } = this.#context.capabilities.data;
    const { action, input, startedAt } = asked;
    const scoped = datastoreScope && narrowBridgedInputToDatastoreScope(action.id, input, datastoreScope);
    // The receipt records the narrowed input, while the registry is handed the one that was asked.
    const call = scoped?.allowed ? { ...asked, input: scoped.input } : asked;
    const result =
      scoped?.allowed === false
        ? this.#refuse(action.id, scoped, startedAt)
        : // The registry narrows it, too, and tells the action which datastores were named.
          await this.#invoke(asked);
    // Made once here, for both the size told to the run and the text kept in the receipt.
    const json = result.success ? toReadableJson(result.data) : undefined;
    const answer = describeAnswer(call, result, json);
    // The answer is settled before the receipt is made, so a receipt that cannot be constructed
    // costs the model nothing: it keeps its result, while the run is told of a failure. Other
    // errors go on to the catch in call and replace the answer.
    try {
      const invocationReceipt = await this.#makeReceipt(call, result, json);
      const { _meta } = answer.result;
      return { ...answer, result: { ...answer.result, _meta: { ..._meta, invocationReceipt } } };
    } catch (error) {
      if (!(error instanceof ReceiptConstructionError)) throw error;
      return { ...answer, outcome: { kind: "receipt-construction-failed", error } };
    }
  }

  #invoke({ action, input, abortSignal }: Call): Promise<ActionResult> {
    return this.#registry.invoke(action.id, input, scopeToOpenSources(action.dataScope, this.#context), {
      surface: SURFACE,
      ...(this.#runExecutionId && { runExecutionId: this.#runExecutionId }),
      ...(abortSignal && { abortSignal }),
    });
  }

  /**
   * Builds the failure in the shape of a registry result, because the rest of the path, receipt
   * included, reads its execution id and error.
   */
  #refuse(
    actionId: string,
    { reason, requestedDatastoreIds = [] }: Extract<DataScopeVerdict, { allowed: false }>,
    startedAt: number,
  ): ActionFailureResult {
    const { actorId, type: actorType } = this.#context;
    // Datastores that were named are answered as not being there, without the reason; the reason
    // is given only when none was named.
    const isNoneThere = requestedDatastoreIds.length > 0;
    const message = isNoneThere
      ? thereIsNoDatastore(requestedDatastoreIds).message
      : `Action '${actionId}' was asked for datastores that this conversation has no access to (${reason})`;
    const timestamp = Date.now();
    return {
      success: false,
      error: { type: "permission-denied", message, actor: actorId, action: actionId },
      gate: "vault-scope",
      execution: {
        executionId: randomUUID(),
        actionId,
        actorId,
        actorType,
        timestamp,
        durationMs: Math.max(timestamp - startedAt, 0),
      },
    };
  }

  #makeReceipt(
    { action, input, startedAt }: Call,
    result: ActionResult,
    json: string | undefined,
  ): Promise<InvocationReceipt> {
    const { executionId: invocationId } = result.execution;
    const parts = { result, action, invocationId, logger: this.#logger };
    // A result with something taken out comes back as a new object, which the identity check below
    // relies on.
    const actionResult = applyReceiptOutputSanitizer({
      ...parts,
      actionId: action.id,
      complaint: "sanitizeOutputForReceipt threw; persisting redacted bridge fallback output",
    });
    return emitInvocationReceipt({
      actionResult,
      ctx: this.#context,
      surface: SURFACE,
      invocationId,
      startedAt,
      mode: "aggregated",
      callerHint: "bridge",
      ...(this.#runExecutionId && { runExecutionId: this.#runExecutionId }),
      inputs: applyReceiptInputSanitizer({ ...parts, inputs: input }),
      // What was taken out of the result is not in its text either.
      ...(actionResult === result && { outputsJson: json }),
    });
  }
}

function describeAnswer(
  { action, abortSignal, hasTool }: Call,
  result: ActionResult,
  json: string | undefined,
): Answer {
  if (result.success) {
    // An action can return without an error and still report that nothing changed, so success
    // alone does not decide.
    const reason = explainUndoneChange(action, result.data);
    return reason === undefined
      ? render(action, result.data, { json, hasTool })
      : fail({ kind: "undone", reason, data: result.data });
  }
  // Asked only once the result is a failure: an action that finished despite a cancelled signal
  // keeps its success. A failure under a cancelled signal counts as the cancellation, whatever
  // error it names.
  if (abortSignal?.aborted) return fail({ kind: "abort", reason: reasonOf(abortSignal), result });
  return fail({ kind: "failure", result });
}

function render(
  action: PreparedActionDefinition,
  data: unknown,
  { json = "", hasTool }: { readonly json: string | undefined; readonly hasTool: HasTool },
): Answer {
  try {
    // Bytes, not characters: an "é" in the JSON counts as two. Data without readable JSON counts
    // as 0.
    const outcome = { kind: "success", data, sizeBytes: Buffer.byteLength(json) } as const;
    return { outcome, result: renderToolResult(action, data, hasTool) };
  } catch (error) {
    // Unrendered, a text from the vault could pose as anything.
    return fail({ kind: "thrown", error });
  }
}

function fail(outcome: FailedOutcome): Answer {
  return { outcome, result: renderToolFailure(explainToModel(outcome)) };
}

/** Whoever refuses something can say what they want instead. */
function explainToModel(outcome: FailedOutcome): string {
  if (outcome.kind === "undone") return tellUndoneChange(outcome.reason, outcome.data);
  const message = explainOutcome(outcome);
  const error = outcome.kind === "failure" ? outcome.result.error : undefined;
  const wish = error?.type === "hitl-rejected" ? error.reason : undefined;
  // The reason is added unless the message has it: "Rejected" and "use the draft" give "Rejected:
  // use the draft".
  return wish && !message.includes(wish) ? `${message}: ${wish}` : message;
}

/**
 * A signal aborted with "stopped" gives that text, and one aborted without a reason gives
 * "AbortError". A reason that is neither text nor an error gives "aborted".
 */
function reasonOf({ reason }: AbortSignal): string {
  if (typeof reason === "string") return reason;
  return reason instanceof Error ? reason.name : "aborted";
}
