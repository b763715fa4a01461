/*
 * Puts an approval request to the user as a question of the HITL manager and turns whatever ends
 * it into one response. Event bus listeners, a timer and the abort signal are all in place before
 * the question is created, and the first to settle the shared promise decides. Afterwards the
 * question is closed if the user did not answer it, and listeners and timer are removed. A call
 * keeps its state in local variables, so that several can wait side by side.
 */
import type { SerializedContext } from "../../../../../shared/agent/error-notification.ts";
import { HITLEventType } from "../../../../../shared/agent/hitl-event-type.ts";
import type { HITLRequest, HITLRequestType, HITLResponse } from "../../../../../shared/agent/hitl-request.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type {
  HITLAdapter,
  HITLApprovalRequest,
  HITLApprovalResponse,
} from "../../action-registry/hitl-adapter.ts";
import { quietly } from "../../action-registry/quietly.ts";
import type { HITLManager } from "./hitl-manager.ts";

export interface ActiveUserSource {
  readonly contextService: { getActiveUserContext(): Promise<ExecutionContext | undefined> };
}

interface WaitingTimes {
  readonly defaultTimeoutMs: number;
  /** For questions of the assistant during an answer. */
  readonly answerTimeoutMs?: number;
  /**
   * A time given for the question's type wins over both of the others.
   */
  readonly timeoutsMs?: Partial<Readonly<Record<HITLRequestType, number>>>;
}

interface AnsweredEvent {
  readonly request?: Pick<HITLRequest, "id">;
  readonly response?: HITLResponse;
}

interface CancelledEvent {
  readonly requestId?: string;
  /**
   * A withdrawal may be recognized by the execution alone, without the question's id.
   */
  readonly executionId?: string;
}

/** The assistant's answers let others go on while they wait. Programs outside, and dialogs, stand still. */
const OWN_TIMES: WaitingTimes = { defaultTimeoutMs: 3_600_000, answerTimeoutMs: 86_400_000 };
const LONGEST_NAME = 60;
/**
 * One shared object, compared by identity in requestApproval. A user's no also has the status
 * "rejected", so the status alone could not tell the two apart; a copy of this object would not be
 * recognized.
 */
const CANCELLED: HITLApprovalResponse = { status: "rejected", reason: "cancelled" };

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.hitl");

/** Asks the active user whether an action may run, and waits for the answer. */
export class ActionRegistryHITLAdapter implements HITLAdapter {
  readonly #manager: HITLManager;
  readonly #eventBus: CentralEventBus;
  readonly #contexts: ActiveUserSource | undefined;
  readonly #waitingTimes: WaitingTimes;

  constructor(
    manager: HITLManager,
    eventBus: CentralEventBus,
    contexts?: ActiveUserSource,
    waitingTimes: WaitingTimes = OWN_TIMES,
  ) {
    this.#manager = manager;
    this.#eventBus = eventBus;
    this.#contexts = contexts;
    this.#waitingTimes = waitingTimes;
  }

  async requestApproval(approval: HITLApprovalRequest): Promise<HITLApprovalResponse> {
    const { executionId, abortSignal } = approval;
    // A signal that is already aborted fires no further event, so it has to be asked here. No
    // question is created then.
    if (abortSignal?.aborted) return CANCELLED;
    const type = typeOf(approval);
    const timeoutMs = this.#findTimeout(type, approval);
    // Made once per call, because the comparison after the wait needs this very object.
    const timedOut: HITLApprovalResponse = { status: "timed-out", timeoutMs };
    // Settling more than once is harmless: a promise keeps its first outcome.
    const { promise: outcome, resolve: settle } = Promise.withResolvers<HITLApprovalResponse>();
    const cancel = () => settle(CANCELLED);
    let requestId: string | undefined;
    // Asks the manager for the question's state instead of relying on an event. Does nothing
    // before the id is known or while the question is open.
    const settleIfClosed = async () => {
      const response = requestId && (await this.#findOutcome(requestId, timedOut));
      if (response) settle(response);
    };

    const unsubscribe = [
      this.#eventBus.subscribe(HITLEventType.REQUEST_RESPONDED, ({ data }) => {
        const { request, response } = data as AnsweredEvent;
        // Before the id is known no answer counts as ours, not even the right one; the check after
        // asking picks that one up.
        const isOurs = requestId && [response?.requestId, request?.id].includes(requestId);
        if (isOurs && response) settle(toApprovalResponse(response));
      }),
      this.#eventBus.subscribe(HITLEventType.REQUEST_CANCELLED, ({ data }) => {
        const cancelled = data as CancelledEvent;
        const isOurs = requestId && cancelled.requestId === requestId;
        // The execution's id is known from the start, so a withdrawal by execution is heeded even
        // while the question is still being created.
        if (isOurs || (executionId && cancelled.executionId === executionId)) cancel();
      }),
      // While the computer sleeps, timers stand still and questions expire.
      this.#eventBus.subscribe(HITLEventType.REQUEST_EXPIRED, settleIfClosed),
    ];
    // The same time is given to the question as its expiry. With unref, a waiting question does
    // not keep the process alive.
    const timer = setTimeout(() => settle(timedOut), timeoutMs).unref();
    abortSignal?.addEventListener("abort", cancel);
    try {
      // If this throws, the finally block still removes the listeners and the timer, and requestId
      // stays undefined.
      requestId = await this.#ask(approval, type, timeoutMs);
      // Whoever hears of a question can answer or withdraw it before its id is known here.
      await settleIfClosed();
      const response = await outcome;
      // Only a cancellation or the timer's end leaves a question that may still be open. An answer
      // from the user is a new object, so it matches neither and nothing is closed.
      if (response === CANCELLED || response === timedOut) await this.#close(requestId, response);
      return response;
    } finally {
      clearTimeout(timer);
      abortSignal?.removeEventListener("abort", cancel);
      for (const end of unsubscribe) quietly(end);
      if (requestId) this.#manager.forgetWholeFacts(requestId);
    }
  }

  #findTimeout(type: HITLRequestType, { runExecutionId, isFromOutside }: HITLApprovalRequest): number {
    const { timeoutsMs, defaultTimeoutMs, answerTimeoutMs } = this.#waitingTimes;
    // With the default times, a question from a run inside the application waits 86,400,000 ms, a
    // day. One without a run, or from outside, waits 3,600,000 ms, an hour.
    const ownTimeoutMs = runExecutionId && !isFromOutside ? answerTimeoutMs : undefined;
    return timeoutsMs?.[type] ?? ownTimeoutMs ?? defaultTimeoutMs;
  }

  async #ask(approval: HITLApprovalRequest, type: HITLRequestType, expiresInMs: number): Promise<string> {
    const { actionId, actorId, actorType, callerName, isFromOutside } = approval;
    const { vaultId, executionId, runExecutionId, threadId } = approval;
    const { costPreviewData, planPreviewData, approvalData } = approval;
    const requestedBy = {
      contextId: executionId,
      actorId,
      actorType,
      ...(callerName && { actorName: nameProgram(callerName) }),
    } as SerializedContext;
    try {
      const request = await this.#manager.createRequest({
        executionId,
        type,
        requestedBy,
        respondTo: await this.#findResponder(executionId),
        title: approval.actionName,
        description: approval.actionDescription,
        ...(costPreviewData && { costPreviewData }),
        ...(planPreviewData && { planPreviewData }),
        ...(approvalData && { approvalData }),
        metadata: {
          actionId,
          ...(runExecutionId && { runExecutionId }),
          ...(threadId && { threadId }),
          ...(vaultId && { vaultId }),
          ...(isFromOutside && { isFromOutside }),
        },
        expiresInMs,
      });
      return request.id;
    } catch (error) {
      // Logged and thrown on: a question that could not be put is a failure for the caller, not a
      // rejection by the user.
      logger.error("HITL request creation failed", { actionId, executionId, error: messageOf(error) });
      throw error;
    }
  }

  /** Nothing while the question is open. */
  async #findOutcome(
    requestId: string,
    timedOut: HITLApprovalResponse,
  ): Promise<HITLApprovalResponse | undefined> {
    // The status is looked at first, as a cancelled or expired question ends without an answer.
    // For any other state the stored response decides, and none means still open.
    const request = await this.#manager.getRequest(requestId);
    if (request?.status === "cancelled") return CANCELLED;
    if (request?.status === "expired") return timedOut;
    const response = await this.#manager.getResponse(requestId);
    return response && toApprovalResponse(response);
  }

  // Nobody is to answer a question whose answer changes nothing any more.
  async #close(requestId: string, { status }: HITLApprovalResponse): Promise<void> {
    // The outcome is already settled at this point, so a failure here is only logged and must not
    // replace it.
    try {
      // The two ways of closing leave different states behind: "expired" after the timer,
      // "cancelled" otherwise.
      if (status === "timed-out") await this.#manager.expireRequest(requestId);
      else await this.#manager.cancelRequest(requestId);
    } catch (error) {
      logger.warn("A question that nobody waits for could not be withdrawn", {
        requestId,
        error: messageOf(error),
      });
    }
  }

  async #findResponder(executionId: string): Promise<SerializedContext> {
    try {
      const user = await this.#contexts?.contextService.getActiveUserContext();
      if (user) return { contextId: user.id, actorId: user.actorId, actorType: "user" };
    } catch (error) {
      const attributes = { error: messageOf(error) };
      logger.warn("Failed to resolve active user context; falling back", attributes);
    }
    // Reached both when the lookup fails and when there is no user. For the execution "run-1" the
    // context is "user-from-run-1" and the actor "active-user".
    return { contextId: `user-from-${executionId}`, actorId: "active-user", actorType: "user" };
  }
}

/** Whatever it calls itself, one sees that it is none of Kestrune's agents. */
function nameProgram(callerName: string): string {
  // Of a name with 70 characters the first 60 remain.
  return `The program “${callerName.slice(0, LONGEST_NAME)}”`;
}

/**
 * A cost preview wins if the request carries both previews. The type then also decides which
 * waiting time applies.
 */
function typeOf({ costPreviewData, planPreviewData }: HITLApprovalRequest): HITLRequestType {
  if (costPreviewData) return "cost-preview";
  return planPreviewData ? "plan-preview" : "approval";
}

/**
 * An empty comment is left out, so a reason is present only if there is text in it.
 */
function toApprovalResponse({ accepted, comment }: HITLResponse): HITLApprovalResponse {
  if (accepted) return { status: "approved" };
  return { status: "rejected", ...(comment && { reason: comment }) };
}
