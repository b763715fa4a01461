import { ExternalAgentEventType } from "../../../../../shared/agent/external-agent-event-type.ts";
import { toMessageAttachment } from "../../../../../shared/agent/message-attachment.ts";
import type { ActiveExternalTurn } from "../../../../../shared/external-agent/active-external-turn.ts";
import type {
  ExternalTurnAcknowledgment,
  ExternalTurnStartRequest,
} from "../../../../../shared/external-agent/external-agent-requests.ts";
import type { PlainRecord } from "../../../../../shared/values.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { maskSecrets } from "../../../libs/mask-secrets.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ExternalRuntimeTurnPersistenceInput } from "../../agent/engine/turns/external-runtime-turn.ts";
import { INTERRUPTION } from "../../agent/events/end-interrupted-turns.ts";
import { nameOutsideModel } from "../../agent/runs/name-outside-model.ts";
import { buildRuntimeEvent, type ExternalRuntimeEvent } from "../runtime/external-runtime-event.ts";
import {
  type ExternalRunSession,
  ExternalRuntimeSessionStore,
  type TerminalStatus,
} from "../runtime/external-runtime-session-store.ts";
import { classifyRuntimeError, type TerminalReason } from "../runtime/terminal-reason.ts";
import { ScopedMcpSessionRegistry } from "../tools/scoped-mcp-session-registry.ts";
import { ExternalTurnRecorder } from "./external-turn-recorder.ts";
import type { ExternalTurnsParts } from "./external-turns-parts.ts";
import { type AdmittedTurn, TurnAdmission } from "./turn-admission.ts";
import { TurnLauncher, type TurnRun } from "./turn-launcher.ts";

/** One conversation, or all of a vault. */
export interface ConversationPlace {
  readonly threadId?: string | undefined;
  readonly vaultId?: string | undefined;
}

/** What one program answers there, or everywhere. */
export interface ProgramPlace extends ConversationPlace {
  readonly instanceId: string;
}

const { CONTENT_DELTA, TURN_STARTED, TURN_COMPLETED, TURN_FAILED, TURN_CANCELLED } = ExternalAgentEventType;

const ENDINGS: Readonly<
  Record<TerminalStatus, { readonly type: ExternalAgentEventType; readonly reason: TerminalReason }>
> = {
  completed: { type: TURN_COMPLETED, reason: "completed" },
  failed: { type: TURN_FAILED, reason: "runtime_error" },
  cancelled: { type: TURN_CANCELLED, reason: "cancelled" },
};

const STATUSES: ReadonlyMap<ExternalAgentEventType, TerminalStatus> = new Map([
  [TURN_COMPLETED, "completed"],
  [TURN_FAILED, "failed"],
  [TURN_CANCELLED, "cancelled"],
]);

const logger = OTelLoggerFactory.getLogger("kestrune.subsystem.external-agent");

/** Has programs outside answer in conversations. Each turn ends once, and is kept where it was asked. */
export class ExternalTurns {
  readonly #parts: ExternalTurnsParts;
  readonly #admission: TurnAdmission;
  readonly #launcher: TurnLauncher;
  readonly #sessions = new ExternalRuntimeSessionStore();
  readonly #toolSessions = new ScopedMcpSessionRegistry();
  readonly #recorder = new ExternalTurnRecorder();
  /** Each is aborted when nobody waits for the answer any more, which can be before its run has ended. */
  readonly #controllers = new Map<string, AbortController>();
  readonly #lastWork = new Set<Promise<void>>();
  #isClosed = false;

  constructor(parts: ExternalTurnsParts) {
    this.#parts = parts;
    this.#admission = new TurnAdmission(parts);
    this.#launcher = new TurnLauncher({ ...parts, toolSessions: this.#toolSessions });
  }

  /** Throws where the program may not answer. What becomes of the answer is told by events. */
  async handleStartTurn(
    message: ExternalTurnStartRequest,
    { runId: taskId, executionId }: Pick<TurnRun, "runId" | "executionId">,
  ): Promise<ExternalTurnAcknowledgment> {
    const turn = await this.#admission.admit(message);
    await this.#keepModel(turn);
    if (this.#isClosed) throw new Error("The application is closing");
    const begun = { runId: taskId, executionId, startedAt: Date.now() };
    const { signal, answer } = this.#openRun(turn, begun);
    const run = {
      ...begun,
      signal,
      answer,
      emit: (event: ExternalRuntimeEvent) => this.#publishNormalizedEvent(event),
    };
    this.#launcher.prepareAndRunTurn(turn, run).catch((error: unknown) => {
      if (!signal.aborted) this.#publishRunPreparationFailure(taskId, error);
    });
    return {
      accepted: true,
      taskId,
      executionId,
      threadId: message.threadId,
      externalRuntimeInstanceId: turn.instance.id,
      message: "External runtime turn accepted",
    };
  }

  /** A run that has ended already stays as it has ended. */
  async cancel(runId: string, reason?: string): Promise<{ readonly cancelled: boolean }> {
    const session = this.#sessions.get(runId);
    if (!session) return { cancelled: false };
    this.#controllers.get(runId)?.abort();
    await this.#parts.adapters.get(session.providerKind).cancelTurn(runId, reason);
    await this.#cancelApprovalsForExecution(session.executionId);
    this.#publishTerminalOnce(runId, "cancelled");
    return { cancelled: true };
  }

  /** The answers that are written now, each with its words so far. */
  listActive(): ActiveExternalTurn[] {
    return this.#sessions.active().flatMap(({ runId }) => this.#recorder.describe(runId) ?? []);
  }

  /** The name of whoever writes each of them. */
  listPrograms(): string[] {
    const { instances } = this.#parts;
    return this.#sessions.active().map((run) => instances.require(run.externalRuntimeInstanceId).displayName);
  }

  /** Stops the answers in a conversation, or in all of a vault. */
  async stop(place: ConversationPlace): Promise<void> {
    await Promise.all(this.#listActive(place).map(({ runId }) => this.cancel(runId)));
  }

  /** Stops the answers of a program that may give no more. */
  async stopProgram({ instanceId, threadId, vaultId }: ProgramPlace): Promise<void> {
    const isAnywhere = !threadId && !vaultId;
    const runs = isAnywhere ? this.#sessions.active() : this.#listActive({ threadId, vaultId });
    const ofProgram = runs.filter((run) => run.externalRuntimeInstanceId === instanceId);
    await Promise.all(ofProgram.map(({ runId }) => this.cancel(runId)));
  }

  /** Keeps nothing of the answers that it stops: the conversations were deleted or cleared. */
  async forget(place: ConversationPlace): Promise<void> {
    await Promise.all(this.#listActive(place).map(({ runId }) => this.#recorder.remove(runId)));
    await this.stop(place);
  }

  /** The same for all conversations. */
  async forgetAll(): Promise<void> {
    for (const { threadId } of this.#sessions.active()) await this.forget({ threadId });
  }

  /** What was asked and answered by now is kept. */
  async shutdown(): Promise<void> {
    this.#isClosed = true;
    for (const { runId } of this.#sessions.active()) this.#publishTerminalOnce(runId, "failed", INTERRUPTION);
    await Promise.all(this.#lastWork);
  }

  #listActive({ threadId, vaultId }: ConversationPlace): ExternalRunSession[] {
    const isThere = (run: ExternalRunSession) =>
      threadId ? run.threadId === threadId : run.vaultId === vaultId;
    return this.#sessions.active().filter(isThere);
  }

  /** Whoever chose the program for this message has chosen it for the conversation. */
  async #keepModel({ instance, request: { threadId, model = instance.model } }: AdmittedTurn): Promise<void> {
    const assistant = await this.#parts.getAgent().engine.open();
    await assistant.keepThreadModel(threadId, nameOutsideModel(instance.id, model));
  }

  #openRun(
    { instance, request }: AdmittedTurn,
    begun: Pick<TurnRun, "runId" | "executionId" | "startedAt">,
  ): Pick<TurnRun, "signal" | "answer"> {
    const { threadId, vaultId, message: userPrompt, scopeLockHash, model = instance.model } = request;
    const session = this.#sessions.create({
      ...begun,
      threadId,
      vaultId,
      externalRuntimeInstanceId: instance.id,
      providerKind: instance.providerKind,
    });
    const attachments = request.attachmentRefs?.map(toMessageAttachment);
    const answer = this.#recorder.startTurn({ ...session, model, userPrompt, attachments, scopeLockHash });
    const controller = new AbortController();
    this.#controllers.set(begun.runId, controller);
    return { signal: controller.signal, answer };
  }

  #publishNormalizedEvent(event: ExternalRuntimeEvent): void {
    const { type, refs, payload } = event;
    const status = STATUSES.get(type);
    if (status) {
      // What a program stumbles over when it is stopped is no failure.
      const isStopped = status === "failed" && this.#controllers.get(refs.runId)?.signal.aborted;
      if (isStopped) this.#publishTerminalOnce(refs.runId, "cancelled");
      else this.#end(event, status);
      return;
    }
    this.#tell(event);
    const { vendorTurnId } = payload;
    if (type !== TURN_STARTED || typeof vendorTurnId !== "string") return;
    this.#sessions.setVendorRefs(refs.runId, { vendorTurnId, vendorSessionHash: refs.vendorSessionHash });
  }

  #publishRunPreparationFailure(runId: string, error: unknown): void {
    const detail = maskSecrets(messageOf(error));
    logger.error("External runtime turn failed before adapter terminal event", { runId, error: detail });
    const terminalReason = classifyRuntimeError(error);
    const isSignedOut = terminalReason === "auth_required";
    const diagnosticCode = isSignedOut ? "external_runtime_auth_required" : "external_runtime_turn_failed";
    this.#publishTerminalOnce(runId, "failed", { terminalReason, diagnosticCode, recoverable: true, detail });
  }

  /** Ends a run whose program has told no end. */
  #publishTerminalOnce(runId: string, status: TerminalStatus, fields: Readonly<PlainRecord> = {}): void {
    const session = this.#sessions.get(runId);
    if (!session) return;
    const { vaultId, threadId, executionId, providerKind, vendorSessionHash } = session;
    const refs = {
      vaultId,
      threadId,
      runId,
      executionId,
      externalRuntimeProvider: providerKind,
      externalRuntimeInstanceId: session.externalRuntimeInstanceId,
      vendorSessionHash,
    };
    const { type, reason } = ENDINGS[status];
    this.#end(buildRuntimeEvent(type, refs, { terminalReason: reason, ...fields }), status);
  }

  /** Whoever hears of the end of a run hears of no other one. */
  #end(event: ExternalRuntimeEvent, status: TerminalStatus): void {
    const { runId, executionId, externalRuntimeInstanceId } = event.refs;
    const { terminalReason = ENDINGS[status].reason } = event.payload;
    if (!this.#sessions.markTerminal(runId, status, terminalReason as TerminalReason)) return;
    this.#controllers.get(runId)?.abort();
    this.#controllers.delete(runId);
    this.#toolSessions.expireRun(runId);
    if (terminalReason === "auth_required") this.#parts.probes.forget(externalRuntimeInstanceId);
    const lastWords = this.#recorder.findLastWords(runId, status);
    if (lastWords) this.#tell(buildRuntimeEvent(CONTENT_DELTA, event.refs, { delta: lastWords }));
    const turn = this.#tell(event);
    if (turn) this.#follow(this.#persistFinalizedTurn(turn));
    this.#follow(this.#cancelApprovalsForExecution(executionId));
  }

  /** Gives the whole turn when this event ends it. */
  #tell(event: ExternalRuntimeEvent): ExternalRuntimeTurnPersistenceInput | undefined {
    // Which sources a tool has shown is kept with the turn.
    const { privateMeta, ...shown } = event.payload;
    const place = event.type === CONTENT_DELTA && this.#recorder.placeText(event);
    this.#parts.publish(event.type, { ...shown, ...place }, event.refs.executionId);
    return this.#recorder.record(event);
  }

  async #persistFinalizedTurn(turn: ExternalRuntimeTurnPersistenceInput): Promise<void> {
    const { runId, executionId, threadId } = turn;
    try {
      await this.#recorder.endDraft(runId);
      const { engine } = await this.#parts.getAgent().engine.open();
      await engine.persistExternalRuntimeTurn(turn);
    } catch (error) {
      const details = { runId, executionId, threadId, error: messageOf(error) };
      logger.error("External runtime turn persistence failed", details);
    } finally {
      await this.#recorder.remove(runId);
    }
  }

  /** Nobody waits for the answers any more. */
  async #cancelApprovalsForExecution(executionId: string): Promise<void> {
    try {
      await (await this.#parts.getAgent().getHITLManager()).cancelRequestsByExecution(executionId);
    } catch (error) {
      const details = { executionId, error: messageOf(error) };
      logger.warn("External runtime HITL cancellation failed", details);
    }
  }

  #follow(work: Promise<void>): void {
    this.#lastWork.add(work);
    void work.then(() => this.#lastWork.delete(work));
  }
}
