/*
 * Serves the active user's side of approval questions: which ones wait, what a shortened text says
 * in full, and the answer or withdrawal. The user is looked up first and is then passed to the
 * manager in serialized form, so the manager can compare them with whoever was asked. Answers and
 * withdrawals from the window go through #attempt, which turns errors into a result object; the
 * other public methods throw. The desk keeps no state but its parts.
 */
import type {
  HITLRequestIdRequest,
  HITLRespondRequest,
  HITLWholeFactRequest,
  SuccessResult,
} from "../../../../../shared/agent/agent-requests.ts";
import type { HITLRequest, PendingHITLRequests } from "../../../../../shared/agent/hitl-request.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import type { SecretStore } from "../../secrets/secret-store.ts";
import { serializeContext } from "../jobs/serialize-context.ts";
import { handleHITLCredentialResponse } from "../providers/handle-hitl-credential-response.ts";
import type { ActiveUserSource } from "./action-registry-hitl-adapter.ts";
import type { HITLAnswer, HITLManager } from "./hitl-manager.ts";
import { sanitizePendingHITLRequests } from "./sanitize-pending-hitl-requests.ts";

export interface ApprovalDeskParts extends ActiveUserSource {
  readonly manager: HITLManager;
  readonly getSecretStore: () => Pick<SecretStore, "saveSecret">;
}

/**
 * What the person decides. #answer adds the ids, the time and the responder itself.
 */
type Decision = Pick<HITLAnswer, "accepted" | "data" | "comment" | "rememberForAgent">;

const logger = OTelLoggerFactory.getLogger("kestrune.subsystem.agent-subsystem");

/** Where the active user finds what waits for an answer, and gives it. */
export class ApprovalDesk {
  readonly #parts: ApprovalDeskParts;

  constructor(parts: ApprovalDeskParts) {
    this.#parts = parts;
  }

  /** The newest first, as far as they can be shown. */
  async listPending(limit?: number): Promise<PendingHITLRequests> {
    const user = await this.#requireUser("No active user context available");
    // Without a limit the manager's default of 50 applies, and the page starts at the newest end.
    const page = await this.#parts.manager.getPendingRequestsForActorPaginated(user.actorId, limit);
    // A question that can't be shown may be left out here while total still counts it, so total
    // can exceed what the list and later pages yield.
    return { ...page, requests: sanitizePendingHITLRequests(page.requests, logger) };
  }

  /** Null once the question is closed. */
  async readWholeFact({ requestId, fact }: HITLWholeFactRequest): Promise<string | null> {
    const user = await this.#requireUser("No active user context available");
    const { manager } = this.#parts;
    // The manager's readWholeFact doesn't ask who is reading, so the check has to come before it.
    manager.validateResponder(await this.#find(requestId), serializeContext(user));
    return manager.readWholeFact(requestId, fact) ?? null;
  }

  /** Takes the window's answer. Never fails. */
  respond({ requestId, ...answer }: HITLRespondRequest): Promise<SuccessResult> {
    return this.#attempt("HITL respond error", async (user) => {
      const { accepted, data, comment, rememberForAgent } = answer;
      // An empty comment is passed on because it is compared with undefined, while a false
      // rememberForAgent is left out.
      const request = await this.#answer(user, requestId, {
        accepted,
        ...(data && { data }),
        ...(comment !== undefined && { comment }),
        ...(rememberForAgent && { rememberForAgent }),
      });
      // What is stored of the answer has no key in it any more.
      if (accepted) await handleHITLCredentialResponse(request, answer, this.#parts.getSecretStore);
    });
  }

  /** Withdraws a question that the user does not want to answer. Never fails. */
  withdraw({ requestId, reason }: HITLRequestIdRequest): Promise<SuccessResult> {
    return this.#attempt("HITL cancel error", async (user) => {
      const { manager } = this.#parts;
      // cancelRequest checks neither the responder nor whether the id exists, so both happen here.
      // Its boolean is ignored: withdrawing a question that is already closed still counts as
      // success.
      manager.validateResponder(await this.#find(requestId), serializeContext(user));
      await manager.cancelRequest(requestId, reason);
    });
  }

  /** The answer that the active user gives through a chat bot. */
  async respondToConnectionHITL(requestId: string, accepted: boolean): Promise<void> {
    const user = await this.#requireUser("No active user context available to respond to HITL request");
    // Only yes or no is passed on, so an answer from a chat bot is never remembered for the agent.
    await this.#answer(user, requestId, { accepted });
  }

  /**
   * Gives back the request as it was read before the answer. The responder isn't checked here
   * because respondToRequest does that itself.
   */
  async #answer(user: ExecutionContext, requestId: string, decision: Decision): Promise<HITLRequest> {
    const request = await this.#find(requestId);
    await this.#parts.manager.respondToRequest({
      requestId,
      executionId: request.executionId,
      respondedAt: Date.now(),
      respondedBy: serializeContext(user),
      ...decision,
    });
    return request;
  }

  async #find(requestId: string): Promise<HITLRequest> {
    const request = await this.#parts.manager.getRequest(requestId);
    if (!request) throw new Error(`HITL request ${requestId} not found`);
    return request;
  }

  async #attempt(failure: string, work: (user: ExecutionContext) => Promise<void>): Promise<SuccessResult> {
    // This stands outside the try because #findUser catches its own errors and gives undefined
    // instead.
    const user = await this.#findUser();
    if (!user) return { success: false, error: "No active user context available" };
    try {
      await work(user);
      return { success: true };
    } catch (error) {
      logger.error(failure, { error });
      return { success: false, error: error instanceof Error ? error.message : "Unknown error" };
    }
  }

  async #requireUser(refusal: string): Promise<ExecutionContext> {
    const user = await this.#findUser();
    if (!user) throw new Error(refusal);
    return user;
  }

  async #findUser(): Promise<ExecutionContext | undefined> {
    try {
      return await this.#parts.contextService.getActiveUserContext();
    } catch (error) {
      logger.error("Failed to get active user context", { error });
      return undefined;
    }
  }
}
