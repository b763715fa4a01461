/*
 * Settles whether an admitted invocation needs a person's consent and, if so, puts one question
 * and waits for the answer. `obtain` picks the form: a plan preview, a cost preview, a standing
 * grant or a plain approval card. Each path ends in an `Approval`, whose trace and approved
 * payload go back to the caller, or in a `Refusal` that says which gate stopped it. Asking,
 * recording decisions and looking up grants are handed in through the config, so the class itself
 * keeps no state beyond it.
 */
import type { ApprovalPayload } from "../../../../shared/actions/approval-payload.ts";
import type { PlanPreviewPayload } from "../../../../shared/actions/plan-preview.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { DEFAULT_COST_PREVIEW_THRESHOLD_USD } from "../../database/context/execution-context-state.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { ActionInvocationContext } from "./action-definition.ts";
import type { PolicyGate, PolicyTrace } from "./action-result.ts";
import type { ApprovalNeed } from "./admit-invocation.ts";
import type { HITLApprovalResult } from "./ask-person.ts";
import { composeApprovalPayload } from "./compose-approval-payload.ts";
import { estimateCostForAction } from "./estimate-action-cost.ts";
import { actsForAnAgent } from "./gates/acts-for-an-agent.ts";
import { evaluateCostPreviewGate } from "./gates/evaluate-cost-preview-gate.ts";
import type { HITLApprovalRequest } from "./hitl-adapter.ts";
import { isAutonomyAutoApproved } from "./is-autonomy-auto-approved.ts";
import type { DecisionReason, PolicyDecision } from "./policy-decision.ts";
import type { PreparedActionDefinition } from "./prepare-action-definition.ts";
import { quietly } from "./quietly.ts";
import { type Refusal, refuseBrokenStep } from "./refusal.ts";
import { getRunPublisher } from "./run-publishers.ts";

/**
 * `kind` tells which of the three data fields is filled. The type doesn't enforce the pairing, so
 * each place that builds a question has to keep the two in step.
 */
export type ApprovalQuestion = Pick<
  HITLApprovalRequest,
  "planPreviewData" | "costPreviewData" | "approvalData"
> & { readonly kind: "approval" | "cost-preview" | "plan-preview" };

interface ApprovalProcessConfig {
  readonly action: PreparedActionDefinition;
  readonly input: unknown;
  readonly invocation: ActionInvocationContext;
  /**
   * A function, so that the grants are looked up when they are needed and not when the process is
   * created.
   */
  readonly findStandingApprovals: () => ActionInvocationContext["ctx"]["autonomyMemory"];
  /** Gives nothing where the caller can't ask just now. */
  readonly ask: (question: ApprovalQuestion) => Promise<HITLApprovalResult> | undefined;
  /**
   * Called here when a question is about to be put and when a grant settles the matter. Refusals
   * don't go through it; they carry their reason in the returned `Refusal`.
   */
  readonly decide: (decision: PolicyDecision, reason: DecisionReason, gate: PolicyGate) => void;
  readonly logger: NamedLogger;
}

/**
 * An empty object means that nobody had to be asked. The approved payloads are the very objects
 * that were shown to the person, which lets the caller hold on to what was agreed to.
 */
export interface Approval {
  readonly policyTrace?: PolicyTrace;
  readonly approvedPlanPreview?: PlanPreviewPayload;
  readonly approvedCard?: ApprovalPayload;
}

/**
 * Told apart from a `Refusal` by the absence of `error`, which the callers of `#ask` test with
 * `in`. A field of that name must not be added here.
 */
type Answer = { readonly result: HITLApprovalResult; readonly elapsedMs: number };
type PreviewBuilder = NonNullable<PreparedActionDefinition["buildPreviewPayload"]>;

/** Finds out whether one invocation needs a person's approval, and obtains it: once, in the fullest form. */
export class ApprovalProcess {
  readonly #config: ApprovalProcessConfig;

  constructor(config: ApprovalProcessConfig) {
    this.#config = config;
  }

  /**
   * The order of the branches decides which question is put, and each branch that asks also
   * returns, so a person is never asked twice for one invocation. The need comes from the gates
   * passed earlier; the action's own `requiresApproval` can add to it but not lessen it.
   */
  async obtain(need: ApprovalNeed): Promise<Approval | Refusal> {
    const { action, input, invocation } = this.#config;
    const { ctx, surface } = invocation;
    // The application would ask in the middle of the night whether it may tidy up.
    if (ctx.type === "app" && surface === "internal") return {};

    const { requiresApproval } = action;
    // `requiresApproval` may be a function of the input, so the same action can need consent for
    // one call and not for another. With "always" it isn't consulted at all.
    const isRequired =
      need === "always" ||
      (typeof requiresApproval === "function" ? requiresApproval(input) : requiresApproval);
    // The plan goes first because it shows the most. With "unless-granted" alone `isRequired` can
    // still be false, and then no plan is built even if the action could supply one.
    if (isRequired && action.buildPreviewPayload) {
      // Wrapped in an arrow so that the builder is called on `action` and keeps its `this`. The
      // assertion is needed because the narrowing from the condition doesn't reach into the
      // closure.
      return this.#previewPlan((...call) => action.buildPreviewPayload!(...call));
    }
    if (action.estimatedCost && actsForAnAgent(ctx.type, surface)) {
      const preview = await this.#previewCost();
      // An approval counts here as much as a refusal: whoever accepts the cost has accepted the
      // action, and no card follows. Only `undefined`, for a cost not worth a question, lets the
      // call go on.
      if (preview) return preview;
    }
    // Reached only after the plan and cost previews, so a standing grant spares the person the
    // plain card but neither of those two.
    if (need === "unless-granted" && this.#isGranted()) return this.#approveByGrant();
    return isRequired || need !== "none" ? this.#askForApproval() : {};
  }

  async #previewPlan(buildPreview: PreviewBuilder): Promise<Approval | Refusal> {
    const { action, input, invocation } = this.#config;
    let plan: PlanPreviewPayload;
    let resolvedBlockCount: number;
    // Reading the length belongs inside the `try`: a builder that returns a plan without block ids
    // then ends in an orderly refusal, as one that throws does.
    try {
      const hasCompensation = action.compensation !== null && action.compensationImplemented === true;
      // Written after the spread so that it overrides whatever the builder put there. Compensation
      // counts only if it is both declared and implemented.
      plan = { ...(await buildPreview(input, invocation)), hasCompensation };
      resolvedBlockCount = plan.resolvedBlockIds.length;
    } catch (error) {
      return this.#refuseUnbuilt(error, "plan-preview", "plan-preview", "plan-preview payload");
    }
    // Announced only once the plan exists; a failed build therefore leaves no record of a question
    // that was never put.
    this.#announceQuestion("plan-preview");
    const answer = await this.#ask({ kind: "plan-preview", planPreviewData: plan });
    if ("error" in answer) return answer;
    const { result, elapsedMs } = answer;
    const policyTrace: PolicyTrace = {
      gate: "plan-preview",
      resolution: {
        resolvedAs: result.status,
        plan: { actionId: action.id, resolvedBlockCount, hasCompensation: plan.hasCompensation },
        elapsedMs,
      },
    };
    if (result.status !== "approved") return this.#refuse(result, policyTrace, "plan-preview");
    this.#logApproval("plan-preview", { resolvedBlockCount });
    return { policyTrace, approvedPlanPreview: plan };
  }

  /** Gives nothing where the cost is too small to ask about. */
  async #previewCost(): Promise<Approval | Refusal | undefined> {
    const { action, invocation, decide } = this.#config;
    const { ctx, executionId: invocationId, runExecutionId } = invocation;
    // `??` keeps a threshold of 0 that the user has set; the default steps in only for a missing
    // value.
    const thresholdUsd = ctx.userConfig?.costPreviewThresholdUsd ?? DEFAULT_COST_PREVIEW_THRESHOLD_USD;
    const userConfig = { costPreviewThresholdUsd: thresholdUsd };
    const verdict = evaluateCostPreviewGate({ estimate: estimateCostForAction(action), userConfig });
    if (verdict.action === "allow") return undefined;
    if (verdict.action === "deny") return this.#refuseUnpriced(verdict.reason);

    const { estimatedUsd, confidence } = verdict;
    const called = { invocationId, actionId: action.id };
    const publisher = getRunPublisher(runExecutionId);
    // Recorded directly instead of through `#announceQuestion`, because this decision carries the
    // estimate and its confidence, not the actor's type.
    decide("hitl-required", { kind: verdict.action, details: { estimatedUsd, confidence } }, "cost-preview");
    quietly(() =>
      publisher?.publishCostPreviewRequested({ ...called, estimatedUsd, confidence, thresholdUsd }),
    );
    const answer = await this.#ask({
      kind: "cost-preview",
      costPreviewData: { actionId: action.id, runTotalEstimate: estimatedUsd, confidence },
    });
    if ("error" in answer) return answer;
    const { result, elapsedMs } = answer;
    const resolvedAs = result.status;
    const accepted = result.status === "approved";
    // Sent before the answer is acted on, so that acceptance, rejection and timeout are all
    // published. `accepted` is false for both of the latter, and `resolvedAs` tells them apart.
    quietly(() => publisher?.publishCostPreviewResolved({ ...called, accepted, elapsedMs, resolvedAs }));
    const policyTrace: PolicyTrace = {
      gate: "cost-preview",
      resolution: { resolvedAs, estimatedUsd, thresholdUsd, ...reasoningOf(result), elapsedMs },
    };
    if (!accepted) return this.#refuse(result, policyTrace, "cost-preview");
    this.#logApproval("cost-preview", { estimatedUsd });
    return { policyTrace };
  }

  async #askForApproval(): Promise<Approval | Refusal> {
    const { action, input, invocation } = this.#config;
    let approvalData: ApprovalPayload;
    try {
      // Composed before anything is announced or asked. The same payload is returned as
      // `approvedCard` after consent, so it mustn't be altered in between.
      approvalData = await composeApprovalPayload({ action, input, ctx: invocation });
    } catch (error) {
      return this.#refuseUnbuilt(error, "hitl", "approval payload", "approval payload");
    }
    this.#announceQuestion("hitl");
    const answer = await this.#ask({ kind: "approval", approvalData });
    if ("error" in answer) return answer;
    const { result, elapsedMs } = answer;
    const policyTrace: PolicyTrace = {
      gate: "hitl",
      resolution: { resolvedAs: result.status, ...reasoningOf(result), elapsedMs },
    };
    if (result.status !== "approved") return this.#refuse(result, policyTrace, "HITL");
    this.#logApproval("HITL");
    return { policyTrace, approvedCard: approvalData };
  }

  /**
   * A "read" action never counts as granted, and the grants aren't even looked up for it. If
   * approval is needed all the same, it goes to the person.
   */
  #isGranted(): boolean {
    const { action, findStandingApprovals } = this.#config;
    const { id, sideEffectClass } = action;
    return sideEffectClass !== "read" && isAutonomyAutoApproved(findStandingApprovals(), id, sideEffectClass);
  }

  #approveByGrant(): Approval {
    const { action, invocation, decide } = this.#config;
    const { sideEffectClass } = action;
    const { type: actorType } = invocation.ctx;
    this.#log("info", `Action HITL auto-approved by autonomy memory: ${action.id}`, { sideEffectClass });
    const details = { actorType, sideEffectClass };
    decide("allow", { kind: "auto-approved-by-autonomy-memory", details }, "hitl");
    // Leaves a trace like that of a person's approval, with 0 ms because nobody was waited for.
    // The decision recorded just above is what shows that a grant was behind it.
    return { policyTrace: { gate: "hitl", resolution: { resolvedAs: "approved", elapsedMs: 0 } } };
  }

  /**
   * The single way to a person for all three kinds of question. The time includes everything until
   * the answer arrives.
   */
  async #ask(question: ApprovalQuestion): Promise<Answer | Refusal> {
    const askedAt = Date.now();
    const result = await this.#config.ask(question);
    // `ask` may give `undefined` instead of a promise; `await` passes that through, so one check
    // covers it.
    if (!result) return this.#refuseForNow();
    // The wall clock can be set back while the question is open. Asked at 5000 and answered at
    // 4990 would give -10, which is raised to 0.
    return { result, elapsedMs: Math.max(Date.now() - askedAt, 0) };
  }

  /**
   * The type of `result` shuts out approvals, so callers have to test the status first. `label`
   * serves the log only; the gate is taken from the trace, which keeps the two from drifting
   * apart.
   */
  #refuse(
    result: Exclude<HITLApprovalResult, { status: "approved" }>,
    policyTrace: PolicyTrace,
    label: string,
  ): Refusal {
    const { id } = this.#config.action;
    const { actorId, type: actorType } = this.#config.invocation.ctx;
    const outcome = result.status === "timed-out" ? "timeout" : "rejected";
    this.#log("info", `Action ${label} ${outcome}: ${id}`, { actorId, actorType });
    const { gate } = policyTrace;
    // Checking the status here also narrows the type: `timeoutMs` can be read only in this branch,
    // and `reason` only after it.
    if (result.status === "timed-out") {
      const { timeoutMs } = result;
      return {
        error: { type: "hitl-timeout", message: `HITL approval timed out for action '${id}'`, timeoutMs },
        gate,
        decision: "hitl-timeout",
        reason: { kind: "hitl-timeout", details: { timeoutMs } },
        policyTrace,
      };
    }
    const { reason } = result;
    return {
      error: { type: "hitl-rejected", message: `HITL approval rejected for action '${id}'`, reason },
      gate,
      decision: "hitl-rejected",
      reason: { kind: "hitl-rejected", details: { reason } },
      policyTrace,
    };
  }

  /**
   * There is no policy trace, since no question reached the person. The gate is "hitl" whichever
   * kind of question had to wait.
   */
  #refuseForNow(): Refusal {
    const message = "Too many questions are open. Wait until the user has answered.";
    this.#log("info", `Action has to wait with its question: ${this.#config.action.id}`, {});
    return {
      error: { type: "too-many-questions", message },
      gate: "hitl",
      reason: { kind: "too-many-questions" },
    };
  }

  /**
   * Uses the same error type as a person's rejection, although nobody was asked. The gate's reason
   * and the missing trace set the two apart.
   */
  #refuseUnpriced(reason: "missing-estimate"): Refusal {
    const { id } = this.#config.action;
    const { type: actorType } = this.#config.invocation.ctx;
    this.#log("warn", `Action cost-preview deny: ${id}`, { actorType, reason });
    const message = `Action '${id}' denied by cost-preview gate (${reason})`;
    return {
      error: { type: "hitl-rejected", message, reason },
      gate: "cost-preview",
      reason: { kind: reason },
    };
  }

  /**
   * Turns a failure while preparing a question into a refusal, so that the action doesn't go ahead
   * without the consent it needed. `subject` is worded for the caller, `logged` for the log.
   */
  #refuseUnbuilt(thrown: unknown, gate: PolicyGate, subject: string, logged: string): Refusal {
    const { id } = this.#config.action;
    this.#log("warn", `Action ${logged} build failed: ${id}`, { error: messageOf(thrown) });
    return refuseBrokenStep(thrown, gate, `Action '${id}' ${subject} failed`);
  }

  #announceQuestion(gate: PolicyGate): void {
    const { type: actorType } = this.#config.invocation.ctx;
    this.#config.decide("hitl-required", { kind: "hitl-required", details: { actorType } }, gate);
  }

  #logApproval(label: string, attributes: Record<string, unknown> = {}): void {
    this.#log("info", `Action ${label} approved: ${this.#config.action.id}`, attributes);
  }

  /**
   * The attributes are spread last, so a key given there replaces the execution or actor id of the
   * same name.
   */
  #log(level: "info" | "warn", message: string, attributes: Record<string, unknown>): void {
    const { executionId, ctx } = this.#config.invocation;
    const { logger } = this.#config;
    quietly(() => logger[level](message, { executionId, actorId: ctx.actorId, ...attributes }));
  }
}

/**
 * Gives an empty object instead of an undefined field, so that spreading it into a trace adds no
 * key. A rejection with an empty reason is treated like one without.
 */
function reasoningOf(result: HITLApprovalResult): { readonly userReasoning?: string } {
  return result.status === "rejected" && result.reason ? { userReasoning: result.reason } : {};
}
