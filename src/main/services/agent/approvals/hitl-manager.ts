/*
 * Takes a question from being asked to being closed. createRequest checks the card and the plan,
 * stores the question and announces it; after that it ends by an answer, a withdrawal or its
 * expiry, and each of these is published only once the store has changed. Requests and answers
 * live in the store, while the manager itself holds just the sweep timer and the full texts of
 * shortened facts, which are lost with the process. initialize withdraws the pending questions of
 * actions, so it has to run before new ones are asked.
 */
import type { SideEffectClass } from "../../../../../shared/actions/action-capabilities.ts";
import type { ApprovalFact } from "../../../../../shared/actions/approval-payload.ts";
import type { PlanPreviewPayload } from "../../../../../shared/actions/plan-preview.ts";
import type { SerializedContext } from "../../../../../shared/agent/error-notification.ts";
import { HITLEventType } from "../../../../../shared/agent/hitl-event-type.ts";
import type {
  HITLRequest,
  HITLResponse,
  PendingHITLRequests,
} from "../../../../../shared/agent/hitl-request.ts";
import { HITLRendererChannel } from "../../../../../shared/channels/agent.ts";
import { createBusEvent } from "../../../core/event-bus/bus-event.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { quietly } from "../../action-registry/quietly.ts";
import { getRunPublisher } from "../../action-registry/run-publishers.ts";
import type { CutFact } from "../../action-registry/summarize-input.ts";
import { describeClosed, type HITLQuery, type HITLStore, type NewHITLRequest } from "../jobs/hitl-store.ts";
import { HITLApprovalPayloadSchema } from "./approval-payload-schema.ts";
import { listCutFacts } from "./list-cut-facts.ts";
import { PlanPreviewPayloadSchema } from "./plan-preview-payload-schema.ts";
import { reportInvalidCard } from "./report-invalid-card.ts";
import { withoutTypedSecret } from "./without-typed-secret.ts";

/** What the manager needs of the store that keeps questions and answers. */
export type IHITLStore = Pick<
  HITLStore,
  | ("createRequest" | "getRequest" | "queryRequests" | "countRequests" | "getRequestsByExecution")
  | ("createResponse" | "getResponse" | "cancelRequestsByExecution" | "expireRequests" | "closeRequest")
  | "findPendingActionRequests"
>;

/** A question as somebody asks it, before its card and its plan were looked at. */
export type HITLQuestion = Omit<NewHITLRequest, "approvalData" | "planPreviewData"> & {
  /**
   * Left as unknown because callers may hand over anything; the schemas decide what becomes of it.
   */
  readonly approvalData?: unknown;
  readonly planPreviewData?: unknown;
};

export interface HITLAnswer extends HITLResponse {
  /** Spares the agent the same question from now on. */
  readonly rememberForAgent?: boolean;
}

/** "Always allow": one action, for one agent. */
export interface RememberedApproval {
  readonly actionId: string;
  /**
   * A read is never remembered: #rememberApproval stops at it.
   */
  readonly sideEffectClass: Exclude<SideEffectClass, "read">;
  readonly actor: { readonly id: string; readonly type: string };
}

export interface HITLManagerParts {
  readonly store: IHITLStore;
  readonly eventBus: Pick<CentralEventBus, "publish">;
  readonly defaultExpirationMs?: number;
  readonly onApprovalRemembered?: (grant: RememberedApproval) => Promise<void>;
}

const ONE_DAY_MS = 86_400_000;
const SWEEP_INTERVAL_MS = 300_000;
/**
 * Compared with the action on stored cards. If this text changes, old notices that carry it stay
 * pending.
 */
const FORMER_NOTICE = "Acknowledge error and continue";

/**
 * #publish finds the renderer channel here by the event's type, so a new type needs an entry.
 */
const RENDERER_CHANNELS = {
  [HITLEventType.REQUEST_CREATED]: HITLRendererChannel.REQUEST,
  [HITLEventType.REQUEST_RESPONDED]: HITLRendererChannel.RESPONDED,
  [HITLEventType.REQUEST_CANCELLED]: HITLRendererChannel.CANCELLED,
  [HITLEventType.REQUEST_EXPIRED]: HITLRendererChannel.EXPIRED,
} as const;

const sweepLogger = OTelLoggerFactory.getLogger("kestrune.services.agent.hitl");

/** Puts questions to people, and sees to it that only whoever was asked answers, and only once. */
export class HITLManager {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.agent.hitl.hitl-manager");
  readonly #store: IHITLStore;
  readonly #eventBus: Pick<CentralEventBus, "publish">;
  readonly #defaultExpirationMs: number;
  readonly #onApprovalRemembered: HITLManagerParts["onApprovalRemembered"];
  /** By the request's id, as long as it is open. */
  readonly #cutFacts = new Map<string, readonly CutFact[]>();
  #sweep: NodeJS.Timeout | undefined;

  constructor({ store, eventBus, defaultExpirationMs, onApprovalRemembered }: HITLManagerParts) {
    this.#store = store;
    this.#eventBus = eventBus;
    // Zero counts as not given and also yields one day.
    this.#defaultExpirationMs = defaultExpirationMs || ONE_DAY_MS;
    this.#onApprovalRemembered = onApprovalRemembered;
  }

  async initialize(): Promise<void> {
    // A second call replaces the timer instead of adding another one.
    clearInterval(this.#sweep);
    // Runs every five minutes. unref keeps the timer from holding the process open, and the
    // promise can be dropped because #sweepExpired catches its own errors.
    this.#sweep = setInterval(() => void this.#sweepExpired(), SWEEP_INTERVAL_MS).unref();
    await this.#withdrawActionRequests();
    await this.#withdrawFormerNotices();
  }

  async cleanup(): Promise<void> {
    clearInterval(this.#sweep);
    // Whoever waits for these answers ends with the process. Other questions stay pending in the
    // store for the next start.
    await this.#withdrawActionRequests();
  }

  async createRequest(question: HITLQuestion): Promise<HITLRequest> {
    const { approvalData, planPreviewData, expiresInMs, ...fields } = question;
    // Both checks come before anything is stored. A plan that fails throws, so no question remains
    // behind; a card that fails is merely left out.
    const plan = planPreviewData === undefined ? undefined : this.#checkPlan(question);
    const card = approvalData === undefined ? undefined : this.#checkCard(question);
    const request = await this.#store.createRequest({
      ...fields,
      ...(card && { approvalData: card }),
      ...(plan && { planPreviewData: plan }),
      expiresInMs: expiresInMs || this.#defaultExpirationMs,
    });
    // Read from the card as it was given, because the checked copy has only the keys that the
    // schema names, and readWhole isn't among them.
    const cutFacts = listCutFacts(approvalData);
    // If the card was dropped, nobody sees the shortened text, so there is nothing to look up
    // later.
    if (card && cutFacts.length > 0) this.#cutFacts.set(request.id, cutFacts);
    const { actorId: respondToActorId, actorType: respondToActorType } = request.respondTo;
    const data = { request, respondToActorId, respondToActorType };
    this.#publish(HITLEventType.REQUEST_CREATED, data, request.executionId);
    return request;
  }

  async respondToRequest(answer: HITLAnswer): Promise<HITLResponse> {
    // rememberForAgent is split off here, so it isn't stored with the answer.
    const { rememberForAgent, ...given } = answer;
    const request = await this.#store.getRequest(given.requestId);
    if (!request) throw new Error(`HITL request ${given.requestId} not found`);
    if (request.status !== "pending") throw new Error(describeClosed(request.id, request.status));
    this.validateResponder(request, given.respondedBy);
    // The typed key is removed before storing, and the event carries the response that the store
    // gives back, so the key is neither kept nor announced. A caller who needs it has to use its
    // own copy, as the desk does.
    const response = await this.#store.createResponse(withoutTypedSecret(request, given));
    this.#publish(HITLEventType.REQUEST_RESPONDED, { request, response }, request.executionId);
    // Comes last, when the answer is already stored and announced, so remembering can't hold it
    // up.
    if (response.accepted && rememberForAgent) await this.#rememberApproval(request);
    return response;
  }

  /**
   * Both id and type have to match: an agent "ada" may not answer for the user "ada". Methods that
   * close or read a request by its id alone don't call this, so their callers must.
   */
  validateResponder({ respondTo }: Pick<HITLRequest, "respondTo">, responder: SerializedContext): void {
    const { actorId, actorType } = respondTo;
    if (responder.actorId !== actorId) {
      const given = `${responder.actorType} ${responder.actorId}`;
      throw new Error(`Unauthorized: Expected ${actorType} ${actorId}, got ${given}`);
    }
    if (responder.actorType !== actorType) {
      throw new Error(`Unauthorized: Expected actor type ${actorType}, got ${responder.actorType}`);
    }
  }

  /** Withdraws whatever an execution still asks, and gives how much that was. */
  async cancelRequestsByExecution(executionId: string): Promise<number> {
    // Read before the withdrawal, as the requests no longer count as pending afterwards. If
    // reading fails, the withdrawal still goes ahead, but the event lacks requestedBy and no run
    // is told.
    const pending = await this.#store.queryRequests({ executionId, status: "pending" }).catch(() => []);
    const count = await this.#store.cancelRequestsByExecution(executionId);
    if (count === 0) return 0;
    // One event stands for all the requests, so it names the requester of the first.
    const requestedBy = pending[0]?.requestedBy;
    this.#publish(HITLEventType.REQUEST_CANCELLED, { executionId, count, requestedBy }, executionId);
    for (const request of pending) quietly(() => this.#tellRun(request));
    return count;
  }

  /** Withdraws one request. False when nobody was waiting for its answer any more. */
  async cancelRequest(requestId: string, reason?: string): Promise<boolean> {
    // An unknown id gives undefined here rather than an error.
    const requestedBy = (await this.#store.getRequest(requestId))?.requestedBy;
    const isCancelled = await this.#store.closeRequest(requestId, "cancelled");
    const data = { requestId, requestedBy, ...(reason && { reason }) };
    // Only the call that really closed the request announces it, so a repeated withdrawal stays
    // silent.
    if (isCancelled) this.#publish(HITLEventType.REQUEST_CANCELLED, data);
    return isCancelled;
  }

  /** Withdraws the questions about single actions that have become pointless. */
  async cancelActionRequests(isPointless: (request: HITLRequest) => boolean): Promise<void> {
    const requests = await this.#store.findPendingActionRequests();
    // Goes one by one through cancelRequest, so each withdrawn question gets its own event, unlike
    // the single one for a whole execution.
    for (const { id } of requests.filter(isPointless)) await this.cancelRequest(id);
  }

  /** All of a text that a card shows only in part. */
  readWholeFact(requestId: string, { label, value }: ApprovalFact): string | undefined {
    const facts = this.#cutFacts.get(requestId);
    // The value is the shortened text as the card shows it. Label and value both have to match,
    // since a card can have several facts with the same label.
    return facts?.find((fact) => fact.label === label && fact.value === value)?.readWhole();
  }

  /** Nobody waits for an answer to it any more. */
  forgetWholeFacts(requestId: string): void {
    // Closing a request in this class doesn't remove its texts; they stay in memory until this is
    // called.
    this.#cutFacts.delete(requestId);
  }

  /** For whoever has waited long enough: the request ends at once, not with the next sweep. */
  async expireRequest(requestId: string): Promise<boolean> {
    const requestedBy = (await this.#store.getRequest(requestId))?.requestedBy;
    const isExpired = await this.#store.closeRequest(requestId, "expired");
    // Names the request, whereas the sweep's event carries only a count.
    if (isExpired) this.#publish(HITLEventType.REQUEST_EXPIRED, { requestId, count: 1, requestedBy });
    return isExpired;
  }

  async checkExpiredRequests(): Promise<number> {
    const count = await this.#store.expireRequests();
    if (count > 0) this.#publish(HITLEventType.REQUEST_EXPIRED, { count });
    return count;
  }

  async getPendingRequestsForActorPaginated(
    actorId: string,
    limit = 50,
    offset = 0,
  ): Promise<PendingHITLRequests> {
    const query: HITLQuery = { respondToActorId: actorId, status: "pending" };
    const [requests, total] = await Promise.all([
      this.#store.queryRequests({ ...query, limit, offset }),
      this.#store.countRequests(query),
    ]);
    // With a total of 120, a page of 50 at offset 50 reaches 100, so there is more; the last 20 at
    // offset 100 reach 120, so there isn't.
    return { requests, total, hasMore: offset + requests.length < total, offset, limit };
  }

  async getPendingRequestsForActor(
    actorId: string,
    limit?: number,
    offset?: number,
  ): Promise<readonly HITLRequest[]> {
    // A missing limit or offset takes the defaults of the paginated method, so at most 50 come
    // back unless the caller asks for more.
    return (await this.getPendingRequestsForActorPaginated(actorId, limit, offset)).requests;
  }

  getRequest(id: string): Promise<HITLRequest | undefined> {
    return this.#store.getRequest(id);
  }

  getResponse(requestId: string): Promise<HITLResponse | undefined> {
    return this.#store.getResponse(requestId);
  }

  queryRequests(query: HITLQuery): Promise<HITLRequest[]> {
    return this.#store.queryRequests(query);
  }

  getRequestsByExecution(executionId: string): Promise<HITLRequest[]> {
    return this.#store.getRequestsByExecution(executionId);
  }

  resolveActionId({ planPreviewData, costPreviewData }: HITLRequest): string {
    // The plan goes before the costs. Anything that isn't a string is passed over, and a question
    // with neither preview gives "<unknown>".
    const actionIds: unknown[] = [planPreviewData?.actionId, costPreviewData?.actionId];
    return actionIds.find((actionId) => typeof actionId === "string") ?? "<unknown>";
  }

  /** An action waits for its answer only while the process runs that asked. */
  async #withdrawActionRequests(): Promise<void> {
    await this.cancelActionRequests(() => true);
  }

  /** Earlier versions also asked about failures, which nobody can allow or refuse. */
  async #withdrawFormerNotices(): Promise<void> {
    const approvals = await this.#store.queryRequests({ type: "approval", status: "pending" });
    // A question may have no card at all, for instance because #checkCard dropped it.
    const notices = approvals.filter(({ approvalData }) => approvalData?.action === FORMER_NOTICE);
    for (const { id } of notices) await this.cancelRequest(id);
  }

  #checkPlan({ planPreviewData, executionId }: HITLQuestion): PlanPreviewPayload {
    const { data, error } = PlanPreviewPayloadSchema.safeParse(planPreviewData);
    if (data) return data;
    // A path such as plan, steps, 0, inputs becomes "plan.steps.0.inputs". The log gets the paths;
    // the thrown error has only the messages.
    const issues = error.issues.map(({ path, message }) => ({ path: path.join("."), message }));
    this.#logger.error("HITL plan-preview payload validation failed", { executionId, issues });
    const messages = issues.map(({ message }) => message).join("; ");
    throw new Error(`HITL plan-preview payload validation failed: ${messages}`);
  }

  // A question without its card is still a question; without the question, something would not be asked.
  #checkCard({ approvalData, executionId, metadata }: HITLQuestion): HITLRequest["approvalData"] {
    const { data, error } = HITLApprovalPayloadSchema.safeParse(approvalData);
    if (data) return data;
    this.#logger.warn("HITL approval payload validation failed; dropping field and proceeding", {
      executionId,
      issues: error.issues,
    });
    reportInvalidCard(metadata, error, { source: "create_request_validation" });
    return undefined;
  }

  /**
   * Takes the class and the actor from the stored request, not from the answer, so the person
   * answering can't widen what is remembered. If a condition isn't met, it returns without a word.
   */
  async #rememberApproval({ id: requestId, approvalData, metadata }: HITLRequest): Promise<void> {
    const { sideEffectClass, actor } = approvalData ?? {};
    // The card only tells people what is about to happen. The metadata names the action.
    const actionId = metadata?.actionId;
    if (!this.#onApprovalRemembered || typeof actionId !== "string" || !actor) return;
    // A program outside answers in an agent's place, and the user doesn't trust one for the other's sake.
    if (metadata?.isFromOutside) return;
    // Also rules out a missing class, which is what a question without a card has.
    if (sideEffectClass !== "write" && sideEffectClass !== "destructive") return;
    try {
      await this.#onApprovalRemembered({ actionId, sideEffectClass, actor });
    } catch (error) {
      const attributes = { requestId, actionId, error: messageOf(error) };
      this.#logger.warn("Failed to capture remembered approval (best-effort)", attributes);
    }
  }

  #tellRun(request: HITLRequest): void {
    // Does nothing if no publisher is registered for the execution.
    getRunPublisher(request.executionId)?.publishHITLResolved({
      requestId: request.id,
      invocationId: request.executionId,
      actionId: this.resolveActionId(request),
      kind: request.type,
      approved: false,
      elapsedMs: Math.max(0, Date.now() - request.createdAt),
      userReasoning: null,
      resolvedAs: "cancelled",
    });
  }

  /**
   * The timer drops the promise, so an error that escaped would become an unhandled rejection. The
   * next interval tries again.
   */
  async #sweepExpired(): Promise<void> {
    try {
      await this.checkExpiredRequests();
    } catch (error) {
      sweepLogger.error("Error checking expired requests", { error });
    }
  }

  /**
   * Without an executionId the event has no correlation id either, as with single withdrawals and
   * expiries. Only new questions get high priority.
   */
  #publish(type: HITLEventType, data: unknown, executionId?: string): void {
    this.#eventBus.publish(
      createBusEvent({
        type,
        category: "HITL",
        severity: "info",
        ...(executionId !== undefined && { correlationId: executionId, executionId }),
        data,
        metadata: {
          source: "agent",
          rendererChannel: RENDERER_CHANNELS[type],
          priority: type === HITLEventType.REQUEST_CREATED ? "high" : "normal",
        },
      }),
    );
  }
}
