import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { withinTime } from "../../../../core/workers/within-time.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { ActionInvocationContext } from "../../../../services/action-registry/action-definition.ts";
import type { ActionResult } from "../../../../services/action-registry/action-result.ts";
import { resolveCallerHint } from "../../../../services/receipts/caller-hint.ts";
import { emitInvocationReceipt } from "../../../../services/receipts/emit-invocation-receipt.ts";
import type { ReceiptAuditFields } from "../../../../services/receipts/invocation-receipt.ts";
import type { ReceiptStore } from "../../../../services/receipts/receipt-store.ts";
import { admitResolveActor } from "./context-actor-mapper.ts";
import type { ContextRateLimiter } from "./context-rate-limiter.ts";
import { RESOLVE_DENIED, toRefusalError } from "./resolve-refusal-error.ts";
import type { ResolveRefusalReason, ResolveRequest } from "./resolve-result.ts";

export interface ResolveAudit {
  readonly rateLimiter: ContextRateLimiter;
  /** It may be bound later than the actions are registered. */
  readonly getRegistryReceiptStore: () => ReceiptStore | null;
  readonly receiptPersistTimeoutMs: number;
}

interface ResolveCall {
  readonly actionId: string;
  readonly input: unknown;
  /** What the action hands out, as logs name it. */
  readonly payload: "bytes" | "path";
}

interface Denial {
  readonly reason: ResolveRefusalReason;
  /** The reason unless told otherwise. */
  readonly gate?: string;
  readonly detail?: string;
}

interface Release {
  readonly data: Readonly<Record<string, unknown>>;
  readonly auditFields: ReceiptAuditFields;
}

/**
 * One call for the file behind a block. An agent gets neither the file nor a refusal before that stands in the
 * receipts; a user gets the file even if it can't be written down.
 */
export class ResolveInvocation {
  readonly request: ResolveRequest;
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.features.import-v2.resolve");
  readonly #startedAt = Date.now();
  readonly #call: ResolveCall;
  readonly #invocation: ActionInvocationContext;
  readonly #audit: ResolveAudit;

  constructor(call: ResolveCall, invocation: ActionInvocationContext, audit: ResolveAudit) {
    const { ctx } = invocation;
    const actor = admitResolveActor(ctx);
    this.#call = call;
    this.#invocation = invocation;
    this.#audit = audit;
    this.request = {
      actor,
      threadId: ctx.capabilities.data.datastoreScope?.threadId,
      agentId: actor === "agent" ? ctx.actorId : undefined,
    };
  }

  async applyResolveRateLimit(): Promise<void> {
    const { ctx, executionId: invocationId, surface } = this.#invocation;
    const { actionId } = this.#call;
    const maxOps = ctx.capabilities.filesystem.quotas.maxOperationsPerMinute;
    if (!(maxOps > 0)) {
      this.#logger.debug(`${actionId} — rate limit disabled (no quota on ctx)`, { invocationId });
      return;
    }
    const rateLimitKey = `${ctx.actorId}:${ctx.environment.activeVaultId ?? "no-vault"}`;
    if (this.#audit.rateLimiter.checkLimit(rateLimitKey, maxOps)) return;
    const { actor } = this.request;
    const details = { invocationId, rateLimitKey, maxOps, actor, surface };
    this.#logger.warn(`${actionId} — rate limit exceeded`, details);
    await this.refuseResolve({ reason: "RATE_LIMIT_HIT", gate: "rate-limit-hit" });
  }

  /** Always throws. */
  async refuseResolve({ reason, gate = reason, detail }: Denial): Promise<never> {
    if (this.request.actor === "agent") await this.#emitResolveRefusalReceipt(gate);
    throw toRefusalError(reason, this.#invocation.surface, detail);
  }

  /** To be awaited before anything leaves the action. */
  async recordRelease(release: Release): Promise<void> {
    await (this.request.actor === "agent"
      ? this.#emitPreCommitAuditReceipt(release)
      : this.#emitUserPathReceipt(release));
  }

  async #emitResolveRefusalReceipt(gate: string): Promise<void> {
    const { ctx, executionId: invocationId, surface } = this.#invocation;
    const { actionId } = this.#call;
    const store = this.#audit.getRegistryReceiptStore();
    if (!store) {
      const message = `${actionId} — registry receipt store unwired; refusal receipt skipped`;
      this.#logger.warn(message, { invocationId, gate });
      return;
    }
    const message = `Block resolve denied: ${gate}`;
    const error = { type: "permission-denied", message, actor: ctx.actorId, action: actionId } as const;
    const execution = this.#describeExecution();
    const result: ActionResult = { success: false, error, execution, gate: "execution" };
    try {
      await this.#emitInTime(store, result, "Block resolve refusal receipt");
    } catch (failure) {
      const details = { invocationId, gate, error: messageOf(failure) };
      this.#logger.error(`${actionId} — pre-commit refusal receipt emit failed`, details);
      throw surface === "mcp" ? new Error(RESOLVE_DENIED) : failure;
    }
  }

  async #emitPreCommitAuditReceipt(release: Release): Promise<void> {
    const { ctx, executionId: invocationId } = this.#invocation;
    const { actionId, payload } = this.#call;
    const { type: actorType, actorId } = ctx;
    const store = this.#audit.getRegistryReceiptStore();
    if (!store) {
      const message = `${actionId} — registry receipt store unwired; pre-commit gate skipped`;
      this.#logger.warn(message, { invocationId, actorType });
      return;
    }
    try {
      await this.#emitInTime(store, this.#succeed(release), "Block resolve audit receipt", release);
    } catch (error) {
      this.#logger.error(`${actionId} — pre-commit receipt emit failed; ${payload} withheld`, {
        invocationId,
        actorType,
        actorId,
        error: messageOf(error),
        errorName: error instanceof Error ? error.name : undefined,
      });
      throw error;
    }
  }

  async #emitUserPathReceipt(release: Release): Promise<void> {
    const store = this.#audit.getRegistryReceiptStore();
    if (!store) return;
    try {
      await this.#emit(store, this.#succeed(release), release);
    } catch (error) {
      const { ctx, executionId: invocationId } = this.#invocation;
      const { actionId, payload } = this.#call;
      this.#logger.warn(
        `${actionId} — user-path standalone receipt emit failed; ${payload} still flow (fail-open)`,
        { invocationId, actorType: ctx.type, actorId: ctx.actorId, error: messageOf(error) },
      );
    }
  }

  #emitInTime(
    store: ReceiptStore,
    result: ActionResult,
    subject: string,
    release?: Release,
  ): Promise<unknown> {
    const limitMs = this.#audit.receiptPersistTimeoutMs;
    const durableStore: Pick<ReceiptStore, "saveStandaloneInvocation"> = {
      saveStandaloneInvocation: (step) => store.saveStandaloneInvocationDurably(step),
    };
    const expiry = `${subject} persistence timed out after ${limitMs}ms`;
    return withinTime(limitMs, expiry, this.#emit(durableStore, result, release));
  }

  #emit(
    receiptStore: Pick<ReceiptStore, "saveStandaloneInvocation">,
    actionResult: ActionResult,
    release?: Release,
  ): Promise<unknown> {
    const { ctx, surface, executionId: invocationId, runExecutionId } = this.#invocation;
    return emitInvocationReceipt({
      actionResult,
      ctx,
      surface: surface ?? "in-app",
      invocationId,
      runExecutionId,
      inputs: release && this.#call.input,
      startedAt: this.#startedAt,
      auditFields: release?.auditFields,
      mode: "standalone",
      callerHint: resolveCallerHint(surface, undefined),
      receiptStore,
    });
  }

  #succeed({ data }: Release): ActionResult {
    return { success: true, data, execution: this.#describeExecution() };
  }

  #describeExecution() {
    const { ctx, executionId } = this.#invocation;
    const timestamp = Date.now();
    return {
      executionId,
      actionId: this.#call.actionId,
      actorId: ctx.actorId,
      actorType: ctx.type,
      durationMs: Math.max(timestamp - this.#startedAt, 0),
      timestamp,
    };
  }
}
