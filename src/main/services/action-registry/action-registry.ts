import { randomUUID } from "node:crypto";
import type { ActionSurface } from "../../../../shared/actions/action-capabilities.ts";
import { ActionEventType } from "../../../../shared/channels/actions.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { isConnectionAgentId } from "../../database/context/connection-agent-id.ts";
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { InvocationContextHint } from "../receipts/caller-hint.ts";
import type { ReceiptStore } from "../receipts/receipt-store.ts";
import { recordStandaloneInvocation } from "../receipts/record-standalone-invocation.ts";
import type { ActionInvocationContext } from "./action-definition.ts";
import type {
  ActionExecutionMeta,
  ActionOutcome,
  ActionResult,
  PolicyGate,
  PolicyTrace,
} from "./action-result.ts";
import { admitInvocation } from "./admit-invocation.ts";
import { ApprovalProcess, type ApprovalQuestion } from "./approval-process.ts";
import { askPerson, type HITLApprovalResult } from "./ask-person.ts";
import { combineSignals } from "./combine-signals.ts";
import { explainUndoneChange } from "./explain-undone-change.ts";
import { checkDepth } from "./gates/check-depth.ts";
import { checkUnknownFields } from "./gates/check-unknown-fields.ts";
import { checkVaultScope } from "./gates/check-vault-scope.ts";
import {
  type ConnectionActionPolicy,
  type ConnectionPolicies,
  evaluateConnectionPolicyGate,
} from "./gates/evaluate-connection-policy-gate.ts";
import type { SurfaceSnapshot } from "./gates/evaluate-surface-gate.ts";
import type { HITLAdapter, HITLApprovalRequest } from "./hitl-adapter.ts";
import { ImpossibleCallError } from "./impossible-call-error.ts";
import { type Parsed, parseWithSchema } from "./parse-with-schema.ts";
import type { DecisionReason, PolicyDecision } from "./policy-decision.ts";
import type { PreparedActionDefinition } from "./prepare-action-definition.ts";
import { quietly } from "./quietly.ts";
import { type Refusal, refuseBrokenStep, refuseInvalidInput, refuseInvalidOutput } from "./refusal.ts";
import { type RegisteredAction, RegisteredActions } from "./registered-actions.ts";
import { respellIds } from "./respell-ids.ts";
import { getRunPublisher } from "./run-publishers.ts";
import { RunningExecutions } from "./running-executions.ts";
import { TimeLimit } from "./time-limit.ts";

export interface ActionInvokeOptions {
  /** The invocation from whose `execute` this call comes. */
  readonly parentExecutionId?: string;
  readonly surface?: ActionSurface;
  /** Replaces the actions' own surfaces during one run. */
  readonly snapshot?: SurfaceSnapshot;
  /** The run that this call belongs to, and whose owner records it. */
  readonly runExecutionId?: string;
  readonly abortSignal?: AbortSignal;
  readonly invocationContextHint?: InvocationContextHint;
  /** What a program outside calls itself that acts in the user's name. */
  readonly callerName?: string | undefined;
  readonly questionLimit?: QuestionLimit;
  /** The answer of a program outside that needs this call: the user is asked where it is written. */
  readonly answer?: {
    readonly executionId: string;
    readonly threadId: string;
    /** Told before the call changes something. */
    readonly noteChange?: (actionName: string) => Promise<void>;
  };
}

export interface PolicyDecisionEvent {
  readonly executionId: string;
  readonly actionId: string;
  readonly domain: string;
  readonly ctx: ExecutionContext;
  readonly surface?: ActionSurface;
  readonly decision: PolicyDecision;
  readonly reason: DecisionReason;
  /** When the invocation began. */
  readonly startTime: number;
  readonly gate?: PolicyGate;
  readonly runExecutionId?: string;
}

type ApprovalExtras = Partial<ApprovalQuestion> &
  Pick<HITLApprovalRequest, "runExecutionId" | "threadId" | "abortSignal" | "callerName" | "isFromOutside">;

/**
 * Lets a question be put, or gives nothing where too many wait already. Once the signal aborts, nobody is there any more
 * who could use the answer.
 */
export type QuestionLimit = <Answer>(
  ask: (askerLeft?: AbortSignal) => Promise<Answer>,
) => Promise<Answer> | undefined;

/** Gives what the user has allowed an agent for good. */
export type StandingApprovalSource = (agentId: string) => ExecutionContext["autonomyMemory"];

/** Told before an action of a run changes something. Where it fails, nothing is changed. */
export type ChangeWitness = (runExecutionId: string, actionName: string) => Promise<void>;

interface Call {
  readonly actionId: string;
  readonly invocationId: string;
  readonly startedAt: number;
  readonly context: ExecutionContext;
  readonly options: ActionInvokeOptions;
  /** As the caller sent it, then as the gates let it pass. */
  input: unknown;
  /** As it was registered when the call came. */
  action?: PreparedActionDefinition;
}

/** Whatever anybody does in a vault comes through here: checked, allowed by a person where it must be, recorded. */
export class ActionRegistry extends RegisteredActions {
  readonly #policyLogger = OTelLoggerFactory.getLogger("kestrune.services.agent.policy");
  readonly #running = new RunningExecutions();
  readonly #findReceiptStore: () => ReceiptStore | undefined;
  #hitlAdapter: HITLAdapter | undefined;
  #connectionPolicies: ConnectionPolicies | undefined;
  #standingApprovals: StandingApprovalSource | undefined;
  #changeWitness: ChangeWitness | undefined;
  #hasPolicyLogFailed = false;
  #laterActions: Promise<unknown> | undefined;

  /** The store of receipts opens later than the first actions are registered. */
  constructor(
    eventBus?: CentralEventBus,
    findReceiptStore: () => ReceiptStore | undefined = () => undefined,
  ) {
    super(eventBus);
    this.#findReceiptStore = findReceiptStore;
  }

  /** Without an adapter nobody can be asked, and what needs an approval is refused. */
  setHITLAdapter(adapter: HITLAdapter | undefined): void {
    this.#hitlAdapter = adapter;
  }

  /** Without policies, agents that are reached from outside read, ask before they write, and destroy nothing. */
  setConnectionPolicies(policies: ConnectionPolicies): void {
    this.#connectionPolicies = policies;
  }

  /** Agents that run already heed what is allowed or taken back. Without a source, their contexts say what is allowed. */
  setStandingApprovals(source: StandingApprovalSource): void {
    this.#standingApprovals = source;
  }

  /** For whoever repeats runs that were interrupted. */
  setChangeWitness(witness: ChangeWitness): void {
    this.#changeWitness = witness;
  }

  /** Whoever asks for an action that isn't there waits until then, since it may still come. */
  expectActions(until: Promise<unknown>): void {
    this.#laterActions = until;
  }

  /** Never fails. */
  async whenAllAreOffered(): Promise<void> {
    await this.#laterActions;
  }

  /** Runs an action if its gates allow it. Every refusal and every failure is a result; nothing is thrown. */
  async invoke(
    actionId: string,
    payload: unknown,
    context: ExecutionContext,
    options: ActionInvokeOptions = {},
  ): Promise<ActionResult> {
    const invocationId = randomUUID();
    const call: Call = { actionId, invocationId, startedAt: Date.now(), context, options, input: payload };
    const result = await this.#invokeCore(call).catch((error: unknown) =>
      this.#refuse(call, {
        ...refuseBrokenStep(error, "hitl", `Action '${actionId}' could not be checked`),
        log: { level: "error", message: `Action gate failed: ${actionId}`, attributes: { error } },
      }),
    );
    await this.#finalizeInvocation(call, result);
    return result;
  }

  /** Puts a question to a person. It never fails: whoever can't be asked has not agreed. */
  async requestHITLApproval(
    { id, name, description }: PreparedActionDefinition,
    input: unknown,
    { actorId, type: actorType, environment }: ExecutionContext,
    invocationId: string,
    { kind = "approval", ...extras }: ApprovalExtras = {},
  ): Promise<HITLApprovalResult> {
    // It comes with the agents.
    if (!this.#hitlAdapter) await this.#laterActions;
    if (!this.#hitlAdapter) {
      const message = `HITL required for action '${id}' but no adapter configured (fail-closed)`;
      quietly(() => this.logger.warn(message, { executionId: invocationId, actorId }));
      return { status: "rejected", reason: "HITL adapter not configured" };
    }
    const question = { requestId: randomUUID(), invocationId, actionId: id, kind };
    const publisher = getRunPublisher(extras.runExecutionId);
    const askedAt = Date.now();
    quietly(() => publisher?.publishHITLRequested({ ...question, title: name, description }));
    const result = await askPerson(
      this.#hitlAdapter,
      {
        actionId: id,
        actionName: name,
        actionDescription: description,
        input,
        actorId,
        actorType,
        ...(environment.activeVaultId && { vaultId: environment.activeVaultId }),
        executionId: invocationId,
        ...extras,
      },
      this.logger,
    );
    quietly(() =>
      publisher?.publishHITLResolved({
        ...question,
        approved: result.status === "approved",
        elapsedMs: elapsedSince(askedAt),
        userReasoning: (result.status === "rejected" && result.reason) || null,
        resolvedAs: result.status,
      }),
    );
    return result;
  }

  /** Records what a gate decided, and never fails. */
  emitPolicyDecision(event: PolicyDecisionEvent): void {
    const { executionId, actionId, domain, ctx, surface = null, decision, reason } = event;
    const reasonKind = reason.kind;
    const reasonDetails = reason.details ?? null;
    const durationMs = elapsedSince(event.startTime);
    try {
      this.#policyLogger.info("policy-decision", {
        executionId,
        actorId: ctx.actorId,
        actorType: ctx.type,
        surface,
        actionId,
        domain,
        decision,
        reasonKind,
        // What somebody wrote to it is deleted with the conversation, which no log would notice.
        reasonDetails: reasonKind === "hitl-rejected" ? null : reasonDetails,
        estimatedCostUsd: null,
        runId: null,
        vaultId: ctx.environment.activeVaultId ?? null,
        durationMs,
      });
    } catch (error) {
      this.#reportPolicyLogFailure(messageOf(error));
    }
    quietly(() =>
      getRunPublisher(event.runExecutionId)?.publishPolicyDecision({
        gate: event.gate ?? "execution",
        decision,
        actionId,
        domain,
        invocationId: executionId,
        surface,
        reasonKind,
        reasonDetails,
        durationMs,
      }),
    );
  }

  async #invokeCore(call: Call): Promise<ActionResult> {
    const { actionId, context, options } = call;
    if (!this.find(actionId)) await this.#laterActions;
    const registered = this.find(actionId);
    if (!registered) {
      const error = { type: "not-found", message: `Action '${actionId}' not found` } as const;
      return this.#refuse(call, { error, reason: { kind: "not-found" } });
    }
    const { definition: action } = registered;
    call.action = action;
    const parsed = await this.#parseInput(action, call);
    if (!parsed.success) return this.#refuse(call, refuseInvalidInput(actionId, parsed.issues));
    const invocation = this.#describe(call);
    const unknownField = checkUnknownFields(action, call.input, invocation);
    call.input = parsed.data;
    if (unknownField) return this.#refuse(call, unknownField);

    const connectionPolicy = await this.#connectionPolicyFor(action, context);
    const { snapshot } = options;
    const admission = admitInvocation({ action, input: call.input, invocation, snapshot, connectionPolicy });
    if ("error" in admission) return this.#refuse(call, admission);
    call.input = admission.input;

    const approval = await this.#approvalOf(action, call, invocation).obtain(admission.approval);
    if ("error" in approval) return this.#refuse(call, approval);
    const { policyTrace, ...approved } = approval;
    const refusal = checkVaultScope(action, invocation) ?? checkDepth(actionId, invocation);
    if (refusal) return this.#refuse(call, { ...refusal, policyTrace });

    const { runExecutionId, answer } = options;
    if (action.sideEffectClass !== "read") {
      const name = action.forPeople?.name ?? action.name;
      if (runExecutionId) await this.#changeWitness?.(runExecutionId, name);
      await answer?.noteChange?.(name);
    }
    const { requestedDatastoreIds } = admission;
    const admitted = { ...invocation, ...approved, requestedDatastoreIds };
    const outcome = await this.#execute(registered, call, admitted);
    if ("error" in outcome) return this.#refuse(call, { ...outcome, policyTrace });
    return this.#succeed(call, outcome.data, policyTrace);
  }

  async #parseInput({ inputSchema }: PreparedActionDefinition, call: Call): Promise<Parsed> {
    const parsed = await parseWithSchema(inputSchema, call.input);
    if (parsed.success) return parsed;
    call.input = respellIds(call.input, parsed.issues);
    return parseWithSchema(inputSchema, call.input);
  }

  #describe({ invocationId, startedAt, context, options }: Call): ActionInvocationContext {
    const { parentExecutionId, runExecutionId, surface } = options;
    return {
      executionId: invocationId,
      calledAt: startedAt,
      ctx: context,
      logger: this.logger,
      depth: this.#running.depthBelow(parentExecutionId),
      parentExecutionId,
      runExecutionId,
      surface,
      // What a cancelled action has asked for is not wanted any more either.
      abortSignal: combineSignals(options.abortSignal, this.#running.signalOf(parentExecutionId)),
    };
  }

  async #connectionPolicyFor(
    action: PreparedActionDefinition,
    { type, actorId }: ExecutionContext,
  ): Promise<ConnectionActionPolicy | undefined> {
    if (type !== "agent" || !isConnectionAgentId(actorId)) return undefined;
    return evaluateConnectionPolicyGate(action, await this.#connectionPolicies?.(actorId));
  }

  /** A program outside that answers in an agent's place has the agent's name, but not the user's trust in it. */
  #standingApprovalsOf({ context, options }: Call): ExecutionContext["autonomyMemory"] {
    if (isFromOutside(options)) return undefined;
    const { type, actorId, autonomyMemory } = context;
    const source = type === "agent" ? this.#standingApprovals : undefined;
    return source ? source(actorId) : autonomyMemory;
  }

  #approvalOf(
    action: PreparedActionDefinition,
    call: Call,
    invocation: ActionInvocationContext,
  ): ApprovalProcess {
    const { input, context, invocationId, options } = call;
    const { parentExecutionId, runExecutionId, abortSignal } = invocation;
    return new ApprovalProcess({
      action,
      input,
      invocation,
      logger: this.logger,
      findStandingApprovals: () => this.#standingApprovalsOf(call),
      ask: (question) => {
        const ask = (askerLeft?: AbortSignal) =>
          this.#running.waitForPerson(parentExecutionId, () =>
            this.requestHITLApproval(action, input, context, invocationId, {
              ...question,
              runExecutionId: runExecutionId ?? options.answer?.executionId,
              threadId: options.answer?.threadId,
              abortSignal: combineSignals(abortSignal, askerLeft),
              callerName: options.callerName,
              isFromOutside: isFromOutside(options),
            }),
          );
        return options.questionLimit ? options.questionLimit(ask) : ask();
      },
      decide: (decision, reason, gate) => this.#decide(call, decision, reason, gate),
    });
  }

  async #execute(
    { definition: action, declaredTimeoutMs }: RegisteredAction,
    { actionId, invocationId, input }: Call,
    invocation: ActionInvocationContext,
  ): Promise<{ readonly data: unknown } | Refusal> {
    const { depth, parentExecutionId: parentId, abortSignal } = invocation;
    const limit = declaredTimeoutMs === undefined ? undefined : new TimeLimit(declaredTimeoutMs);
    const bounded = combineSignals(abortSignal, limit?.signal);
    this.#running.start(invocationId, { depth, parentId, abortSignal: bounded, limit });
    const work = this.#work(action, input, { ...invocation, abortSignal: bounded });
    let output: unknown;
    try {
      output = await (limit?.bound(work) ?? work);
    } catch (error) {
      const refusal = refuseBrokenStep(error, "execution", `Action '${actionId}' failed`);
      // Nothing is broken where the caller has named what isn't there.
      if (error instanceof ImpossibleCallError) return refusal;
      const { stack } = error instanceof Error ? error : {};
      const attributes = { executionId: invocationId, error: messageOf(error), stack };
      const message = `Action execution failed: ${actionId}`;
      return { ...refusal, log: { level: "error", message, attributes } };
    }
    const parsed = await parseWithSchema(action.outputSchema, output);
    return parsed.success ? parsed : refuseInvalidOutput(actionId, invocationId, parsed.issues);
  }

  // Counts as running to its very end: what an action asks for after its time is up is not wanted any more.
  async #work(
    action: PreparedActionDefinition,
    input: unknown,
    invocation: ActionInvocationContext,
  ): Promise<unknown> {
    try {
      // The run may have been cancelled while a person made up their mind.
      invocation.abortSignal?.throwIfAborted();
      return await action.execute(input, invocation);
    } finally {
      this.#running.end(invocation.executionId);
    }
  }

  #succeed(call: Call, data: unknown, policyTrace: PolicyTrace | undefined): ActionResult {
    const { actionId, invocationId: executionId, options, action } = call;
    const execution = describeExecution(call);
    const { durationMs } = execution;
    quietly(() =>
      this.logger.info(`Action completed: ${actionId}`, {
        executionId,
        durationMs,
        surface: options.surface,
      }),
    );
    this.#decide(call, "allow", { kind: "allowed" }, "execution");
    const isUndone = action !== undefined && explainUndoneChange(action, data) !== undefined;
    const outcome = isUndone ? outcomeOfFailure(call) : "succeeded";
    this.#publishInvocationEvent(ActionEventType.COMPLETED, execution, outcome);
    return { success: true, data, execution, ...(policyTrace && { policyTrace }) };
  }

  #refuse(call: Call, refusal: Refusal): ActionResult {
    const { error, gate, reason, decision = "deny", policyTrace, log } = refusal;
    if (log) quietly(() => this.logger[log.level](log.message, log.attributes));
    this.#decide(call, decision, reason, gate);
    const execution = describeExecution(call);
    this.#publishInvocationEvent(ActionEventType.FAILED, execution, outcomeOfFailure(call));
    return { success: false, error, execution, ...(gate && { gate }), ...(policyTrace && { policyTrace }) };
  }

  #decide(call: Call, decision: PolicyDecision, reason: DecisionReason, gate?: PolicyGate): void {
    const { actionId, invocationId, startedAt, context, options } = call;
    const [domain = actionId] = actionId.split(".");
    this.emitPolicyDecision({
      executionId: invocationId,
      actionId,
      domain,
      ctx: context,
      surface: options.surface,
      decision,
      reason,
      startTime: startedAt,
      gate,
      runExecutionId: options.runExecutionId,
    });
  }

  #publishInvocationEvent(
    eventType: ActionEventType,
    execution: ActionExecutionMeta,
    outcome: ActionOutcome,
  ): void {
    const { executionId, actionId, actorId, actorType } = execution;
    this.publishEvent(eventType, {
      actionId,
      executionId,
      execution,
      outcome,
      actor: { id: actorId, type: actorType },
    });
  }

  async #finalizeInvocation(call: Call, result: ActionResult): Promise<void> {
    const { action, invocationId, startedAt, context, options, input } = call;
    // The run's owner records its calls itself.
    if (options.runExecutionId) return;
    await recordStandaloneInvocation({
      result,
      action,
      ctx: context,
      surface: options.surface,
      invocationContextHint: options.invocationContextHint,
      invocationId,
      inputs: input,
      startedAt,
      runExecutionId: options.answer?.executionId,
      callerName: options.callerName,
      findReceiptStore: this.#findReceiptStore,
      logger: this.logger,
    });
  }

  #reportPolicyLogFailure(cause: string): void {
    if (this.#hasPolicyLogFailed) return;
    this.#hasPolicyLogFailed = true;
    try {
      this.logger.warn("policy-decision emission failed", { cause });
    } catch {
      console.error("[action-registry] policy-decision emission failed:", cause);
    }
  }
}

function isFromOutside({ surface }: ActionInvokeOptions): boolean {
  return surface === "mcp";
}

const outcomeOfFailure = ({ options }: Call): ActionOutcome =>
  options.abortSignal?.aborted ? "cancelled" : "failed";

function describeExecution({ actionId, invocationId, startedAt, context }: Call): ActionExecutionMeta {
  return {
    executionId: invocationId,
    actionId,
    actorId: context.actorId,
    actorType: context.type,
    durationMs: elapsedSince(startedAt),
    timestamp: Date.now(),
  };
}

// The machine's clock may be set back meanwhile.
function elapsedSince(startedAt: number): number {
  return Math.max(Date.now() - startedAt, 0);
}
