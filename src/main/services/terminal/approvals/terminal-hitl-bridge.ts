import { HITLEventType } from "../../../../../shared/agent/hitl-event-type.ts";
import type { HITLRequest } from "../../../../../shared/agent/hitl-request.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { isConnectionAgentId } from "../../../database/context/connection-agent-id.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { getFlagCache } from "../../settings/flag-cache.ts";
import type { OutboundAction } from "../bot/outbound-action.ts";
import type { ApprovalAnswers } from "../bot/terminal-services.ts";
import type { TurnTracker } from "../engine/terminal-engine-adapter.ts";
import { describeApproval } from "./describe-approval.ts";

type ApprovalMessage = Omit<Extract<OutboundAction, { kind: "sendKeyboard" }>, "kind" | "format">;

export interface TerminalHITLBridgeParts {
  readonly eventBus: Pick<CentralEventBus, "subscribe">;
  readonly send: (message: ApprovalMessage) => Promise<void>;
  /** Fails when the request isn't open any more. */
  readonly respondToConnectionHITL: (requestId: string, accepted: boolean) => Promise<void>;
  readonly listOpenRequests: () => Promise<readonly HITLRequest[]>;
  readonly logger: NamedLogger;
}

interface Turn {
  readonly chatId: string;
  readonly sessionKey: string;
}

const FLAG = "terminal-connection-policy-enabled";

/** Asks in the chat whose message has begun a run what the run has to have approved, and passes on the answer. */
export class TerminalHITLBridge implements ApprovalAnswers, TurnTracker {
  readonly #parts: TerminalHITLBridgeParts;
  /** By the run's execution id. */
  readonly #tracked = new Map<string, Turn>();
  /** The run that asked, by the id of a request that is in the chat and open. */
  readonly #pendingByRequest = new Map<string, string>();
  #unsubscribers: (() => void)[] = [];

  constructor(parts: TerminalHITLBridgeParts) {
    this.#parts = parts;
  }

  // An expiry names no request: the end of the turn removes what has expired.
  start(): void {
    this.stop();
    const { eventBus } = this.#parts;
    this.#unsubscribers = [
      eventBus.subscribe(HITLEventType.REQUEST_CREATED, ({ data }) =>
        this.#handleCreated((data as { readonly request?: HITLRequest }).request),
      ),
      eventBus.subscribe(HITLEventType.REQUEST_RESPONDED, ({ data }) =>
        this.#forget((data as { readonly request?: HITLRequest }).request?.id),
      ),
      eventBus.subscribe(HITLEventType.REQUEST_CANCELLED, ({ data }) =>
        this.#forget((data as { readonly requestId?: string }).requestId),
      ),
    ];
  }

  stop(): void {
    for (const unsubscribe of this.#unsubscribers) unsubscribe();
    this.#unsubscribers = [];
  }

  trackTurn(runExecutionId: string, chatId: string, sessionKey: string): void {
    this.#tracked.set(runExecutionId, { chatId, sessionKey });
  }

  /** Also asks what the run has asked while no bot was there. */
  resumeTurn(runExecutionId: string, chatId: string, sessionKey: string): void {
    this.trackTurn(runExecutionId, chatId, sessionKey);
    void this.#askAgain(runExecutionId);
  }

  clearTurn(runExecutionId: string): void {
    this.#tracked.delete(runExecutionId);
    for (const [requestId, run] of this.#pendingByRequest) {
      if (run === runExecutionId) this.#pendingByRequest.delete(requestId);
    }
  }

  async handleConfirm(requestId: string, accepted: boolean): Promise<boolean> {
    const { respondToConnectionHITL, logger } = this.#parts;
    try {
      await respondToConnectionHITL(requestId, accepted);
      return true;
    } catch (error) {
      logger.warn("Failed to respond to connection HITL request", {
        requestId,
        accepted,
        error: messageOf(error),
      });
      return false;
    } finally {
      this.#forget(requestId);
    }
  }

  async #askAgain(runExecutionId: string): Promise<void> {
    const { listOpenRequests, logger } = this.#parts;
    try {
      const open = await listOpenRequests();
      for (const request of open) {
        if (request.metadata?.runExecutionId === runExecutionId) this.#handleCreated(request);
      }
    } catch (error) {
      logger.warn("Earlier questions are left to the window", { runExecutionId, error: messageOf(error) });
    }
  }

  #handleCreated(request: HITLRequest | undefined): void {
    const actorId = request?.requestedBy?.actorId;
    if (!request?.id || !actorId || !isConnectionAgentId(actorId)) return;
    const { id: requestId, metadata } = request;
    if (this.#pendingByRequest.has(requestId) || !getFlagCache().isEnabled(FLAG)) return;
    const runExecutionId = metadata?.runExecutionId;
    const turn = typeof runExecutionId === "string" ? this.#tracked.get(runExecutionId) : undefined;
    const { logger, send } = this.#parts;
    if (!turn) {
      logger.warn("Connection HITL request with no tracked chat; skipping Telegram prompt", {
        actorId,
        requestId,
        runExecutionId: runExecutionId ?? null,
      });
      return;
    }
    this.#pendingByRequest.set(requestId, runExecutionId as string);
    const button = (text: string, answer: string) => ({ text, callback_data: `c:${requestId}:${answer}` });
    void send({
      chatId: turn.chatId,
      text: describeApproval(request),
      keyboard: { inline_keyboard: [[button("Approve", "a"), button("Deny", "d")]] },
    }).catch((error) => {
      logger.warn("Failed to ask for an approval in the chat", { requestId, error: messageOf(error) });
    });
  }

  #forget(requestId: string | undefined): void {
    if (requestId !== undefined) this.#pendingByRequest.delete(requestId);
  }
}
