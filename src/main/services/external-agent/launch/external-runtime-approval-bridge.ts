/*
 * Puts a question to the user through the approval manager and waits until it is answered,
 * cancelled, expired or out of time. The manager only creates and closes questions; what becomes
 * of them arrives as events on the bus. So each call subscribes first, then creates its question,
 * and picks out the events that concern it. Whichever outcome comes first settles one promise,
 * after which a question that got no answer is withdrawn and the listeners are removed.
 */
import type { SerializedContext } from "../../../../../shared/agent/error-notification.ts";
import { HITLEventType } from "../../../../../shared/agent/hitl-event-type.ts";
import type { HITLRequest, HITLResponse } from "../../../../../shared/agent/hitl-request.ts";
import type { PlainRecord } from "../../../../../shared/values.ts";
import type { BusEvent } from "../../../core/event-bus/bus-event.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { HITLManager } from "../../agent/approvals/hitl-manager.ts";

export interface RuntimeApprovalRequest {
  readonly title: string;
  readonly description: string;
  readonly approvalKind: string;
  readonly approvalData?: unknown;
  readonly inputData?: { readonly label: string; readonly inputType?: string; readonly required?: boolean };
  readonly selectionData?: {
    readonly options: readonly {
      readonly id: string;
      readonly label: string;
      readonly value: unknown;
      readonly description?: string;
    }[];
    readonly multiple?: boolean;
    readonly minSelections?: number;
    readonly maxSelections?: number;
  };
  readonly metadata?: Readonly<PlainRecord>;
  /**
   * Without it the bridge's own default applies, and without that, ten minutes.
   */
  readonly timeoutMs?: number;
}

type Answer = Pick<HITLResponse, "data">;

/**
 * A comment from the user comes back as `comment` on approval and as `reason` on rejection.
 */
export type RuntimeApprovalResult =
  | (Answer & { readonly status: "approved"; readonly comment?: string })
  | (Answer & { readonly status: "rejected"; readonly reason?: string })
  | { readonly status: "cancelled"; readonly reason: "cancelled" }
  | { readonly status: "timed-out"; readonly timeoutMs: number };

export interface ApprovalBridgeParts {
  readonly hitlManager: Pick<HITLManager, "createRequest" | "getRequest" | "cancelRequest" | "expireRequest">;
  readonly eventBus: Pick<CentralEventBus, "subscribe">;
  /** Under which the run's questions are withdrawn. */
  readonly executionId: string;
  /** The conversation with which they are deleted. */
  readonly threadId: string;
  readonly requestedBy: SerializedContext;
  readonly respondTo: SerializedContext;
  readonly defaultTimeoutMs?: number;
}

const TEN_MINUTES_MS = 600_000;
const logger = OTelLoggerFactory.getLogger("kestrune.services.external-agent.approval-bridge");
const CANCELLED = { status: "cancelled", reason: "cancelled" } as const;

/** Puts the questions of one run to the user. */
export class ExternalRuntimeApprovalBridge {
  readonly #parts: ApprovalBridgeParts;

  constructor(parts: ApprovalBridgeParts) {
    this.#parts = parts;
  }

  async requestApproval(request: RuntimeApprovalRequest): Promise<RuntimeApprovalResult> {
    const { hitlManager, eventBus, executionId, defaultTimeoutMs = TEN_MINUTES_MS } = this.#parts;
    const { timeoutMs = defaultTimeoutMs } = request;
    // Only the first call of `settle` counts, so the listeners and the timer can compete without
    // further checks.
    const { promise: result, resolve: settle } = Promise.withResolvers<RuntimeApprovalResult>();
    let requestId: string | undefined;
    let isRunCancelled = false;
    const onResponse = ({ data }: BusEvent) => {
      const { request: asked, response } = data as ResponseNews;
      // The bus carries the answers to all questions. Those that arrive before this one has its id
      // are dropped, as there is nothing to compare them with.
      if (requestId === undefined || ![response.requestId, asked?.id].includes(requestId)) return;
      settle(toResult(response));
    };
    const onCancellation = ({ data }: BusEvent) => {
      const cancelled = data as CancellationNews;
      // Noted even before the id is known: the question may be created after its run was
      // cancelled, and then no further news would come.
      isRunCancelled ||= cancelled.executionId === executionId;
      if (requestId === undefined) return;
      if (isRunCancelled || cancelled.requestId === requestId) settle(CANCELLED);
    };
    const timedOut = { status: "timed-out", timeoutMs } as const;
    // Looks up its own question instead of reading the event, which may be about another one.
    const onExpiry = async () => {
      const asked = requestId && (await hitlManager.getRequest(requestId));
      if (asked && asked.status === "expired") settle(timedOut);
    };
    // Subscribed before the question is created, so that nothing that happens during its creation
    // is missed.
    const unsubscribers = [
      eventBus.subscribe(HITLEventType.REQUEST_RESPONDED, onResponse),
      eventBus.subscribe(HITLEventType.REQUEST_CANCELLED, onCancellation),
      // While the computer sleeps, timers stand still and questions expire.
      eventBus.subscribe(HITLEventType.REQUEST_EXPIRED, onExpiry),
    ];
    // Starts before the question is created, so creating it counts towards the time. `unref` keeps
    // a waiting question from holding the process open.
    const timer = setTimeout(() => settle(timedOut), timeoutMs).unref();
    try {
      requestId = (await hitlManager.createRequest(this.#toQuestion(request, timeoutMs))).id;
      // Catches a cancellation that came while there was no id yet. The listener could only note
      // it then.
      if (isRunCancelled) settle(CANCELLED);
      const answer = await result;
      // Withdrawn before the caller hears of the outcome, so no open question outlasts the call
      // unless withdrawing fails.
      await this.#close(requestId, answer);
      return answer;
    } finally {
      // Also runs when the question can't be created. That error goes on to the caller.
      clearTimeout(timer);
      for (const unsubscribe of unsubscribers) unsubscribe();
    }
  }

  // Nobody is to answer a question whose answer changes nothing any more.
  async #close(requestId: string, { status }: RuntimeApprovalResult): Promise<void> {
    const { hitlManager } = this.#parts;
    // A failure here is only logged, because the outcome is already settled and the caller should
    // still get it.
    try {
      // An expired and a cancelled question end in different states. One that was answered needs
      // no closing.
      if (status === "timed-out") await hitlManager.expireRequest(requestId);
      if (status === "cancelled") await hitlManager.cancelRequest(requestId);
    } catch (error) {
      const details = { requestId, error: messageOf(error) };
      logger.warn("A question that nobody waits for could not be withdrawn", details);
    }
  }

  #toQuestion(request: RuntimeApprovalRequest, expiresInMs: number) {
    const { title, description, approvalKind, approvalData, inputData, selectionData, metadata } = request;
    const { executionId, threadId, requestedBy, respondTo } = this.#parts;
    // Options win over an input field if a request has both, and with neither it is a plain yes or
    // no. `approvalData` is compared with `undefined` so that `null` or `false` still gets
    // through. `approvalKind` and `threadId` come last, so the request's own metadata can't
    // replace them.
    return {
      type: selectionData ? "selection" : inputData ? "input" : "approval",
      executionId,
      requestedBy,
      respondTo,
      title,
      description,
      expiresInMs,
      ...(approvalData !== undefined && { approvalData }),
      ...(inputData && { inputData }),
      ...(selectionData && { selectionData }),
      metadata: { ...metadata, approvalKind, threadId },
    } as const;
  }
}

interface ResponseNews {
  readonly request?: HITLRequest;
  readonly response: HITLResponse;
}

/**
 * Either field may be missing: a cancellation can name the whole run or a single question.
 */
interface CancellationNews {
  readonly executionId?: string;
  readonly requestId?: string;
}

/**
 * Fields without a value are left out entirely instead of being set to `undefined`. A refusal with
 * the comment "Neither" becomes `{ status: "rejected", reason: "Neither" }`.
 */
function toResult({ accepted, data, comment }: HITLResponse): RuntimeApprovalResult {
  const answer = data && { data };
  return accepted
    ? { status: "approved", ...answer, ...(comment !== undefined && { comment }) }
    : { status: "rejected", ...answer, ...(comment !== undefined && { reason: comment }) };
}
