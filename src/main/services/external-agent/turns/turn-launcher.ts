/*
 * Carries one admitted message from the readiness check to the start of the program's turn. The
 * request is never changed in place: each preparing step returns a copy with more in it, first
 * earlier attachments, then delivered files, then history, and the last copy is both stored as the
 * question and handed to the adapter. Most waits are followed by a look at the run's signal, so
 * that a run that ended in the meantime stops before the next lasting step. The order matters:
 * earlier attachments are told before new ones are kept, and the question is stored before the
 * program starts.
 */
import type { ProviderInstance } from "../../../../../shared/external-agent/provider-instance.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import { findLastSourceNumber } from "../../agent/engine/chat/earlier-sources.ts";
import { serializeContext } from "../../agent/jobs/serialize-context.ts";
import { settleWithin } from "../../agent/memory/history/settle-within.ts";
import { resolveAgentForChatRun } from "../../agent/runs/resolve-agent-for-chat-run.ts";
import type { HasTool } from "../../vault-query/reading/tell-part.ts";
import { ExternalRuntimeApprovalBridge } from "../launch/external-runtime-approval-bridge.ts";
import { assembleConversationHistory } from "../preparation/assemble-conversation-history.ts";
import { ExternalAttachmentDelivery } from "../preparation/external-attachment-delivery.ts";
import { publishContextAssemblyReceipt } from "../preparation/publish-context-assembly-receipt.ts";
import type { ExternalRuntimeEvent } from "../runtime/external-runtime-event.ts";
import type { ExternalTurnRequest } from "../runtime/external-turn-request.ts";
import {
  chooseAgent,
  ExternalRunContextFactory,
  type ExternalRunScope,
} from "../scope/external-run-context-factory.ts";
import { createRunToolBridge } from "../tools/create-run-tool-bridge.ts";
import { ExternalAgentFacade } from "../tools/external-agent-facade.ts";
import type { ScopedMcpSessionRegistry } from "../tools/scoped-mcp-session-registry.ts";
import type { ExternalTurnsParts } from "./external-turns-parts.ts";
import type { LiveExternalTurn } from "./live-external-turn.ts";
import type { AdmittedTurn } from "./turn-admission.ts";

export interface TurnRun {
  readonly runId: string;
  readonly executionId: string;
  /** Milliseconds since the epoch. */
  readonly startedAt: number;
  /** Aborted as soon as nobody waits for the answer any more. */
  readonly signal: AbortSignal;
  readonly emit: (event: ExternalRuntimeEvent) => void;
  /**
   * Just the part of the live turn that a launch needs: listBeginning is read by the draft,
   * keepDraft receives that draft, and noteChange is called by the tool bridge.
   */
  readonly answer: Pick<LiveExternalTurn, "listBeginning" | "keepDraft" | "noteChange">;
}

export interface TurnLauncherParts extends ExternalTurnsParts {
  readonly toolSessions: ScopedMcpSessionRegistry;
}

/**
 * Holds only where startTurnProbeTimeoutMs is undefined. A configured 0 stays 0.
 */
const PROBE_TIMEOUT_MS = 30_000;

/** Gives a message to a program, with all that the program needs for its answer. */
export class TurnLauncher {
  readonly #parts: TurnLauncherParts;
  readonly #contexts: ExternalRunContextFactory;
  readonly #attachments: ExternalAttachmentDelivery;
  /**
   * One facade serves all runs of this launcher: it tells which tools an agent has before the
   * turn, and stands behind the tool bridge during it.
   */
  readonly #facade: ExternalAgentFacade;

  constructor(parts: TurnLauncherParts) {
    const { actions: registry, contextService, getAgent } = parts;
    this.#parts = parts;
    this.#contexts = new ExternalRunContextFactory(contextService);
    // getAgent is called inside these closures and not in the constructor, so that a launcher can
    // be built before the agent is asked for.
    this.#attachments = new ExternalAttachmentDelivery(async () => getAgent().openAttachmentServices());
    this.#facade = new ExternalAgentFacade({
      registry,
      contextService: () => contextService,
      writeBridgeAvailable: true,
      // The registry is asked for anew at each lookup, and isn't kept here.
      findAgent: async (id) => resolveAgentForChatRun(await getAgent().getAgentRegistry(), id),
    });
  }

  /** Throws where that fails, and as soon as the run has ended. */
  async prepareAndRunTurn({ instance, request, consentId }: AdmittedTurn, run: TurnRun): Promise<void> {
    // Goes first, so that a program that isn't ready costs no attachment work and leaves no stored
    // question behind.
    await this.#requireReady(instance);
    // The probe isn't given the signal, so an abort during it is only noticed here.
    run.signal.throwIfAborted();
    // Asked for the agent that this request chooses. The answer shapes both the text on earlier
    // attachments and the delivery of the new ones.
    const hasTool = await this.#facade.findTools(chooseAgent(request).id);
    // Before this message's own files are kept.
    const earlierAttachments = await this.#tellEarlierAttachments(request, run, hasTool);
    // A copy, so that the admitted request stays as it came. Delivery starts from this copy, and
    // its result therefore builds on the text about earlier attachments.
    const informedOfEarlier = { ...request, earlierAttachments };
    const delivery = { request: informedOfEarlier, instance, consentId, hasTool, now: Date.now() };
    const delivered = await this.#attachments.prepareExternalAttachmentDelivery(delivery);
    run.signal.throwIfAborted();
    const informed = await this.#addHistory(delivered, instance, run);
    // Has to be finished before the turn starts: the draft that it sets up should be in place when
    // the first part of the answer arrives. It stores the request after delivery and history, not
    // the one that was admitted.
    await this.#keepQuestion(informed, run);
    await this.#runTurn(informed, instance, run);
  }

  async #runTurn(request: ExternalTurnRequest, instance: ProviderInstance, run: TurnRun): Promise<void> {
    const { runId, executionId, signal, emit } = run;
    const { executionContext, scope } = await this.#contexts.create(runId, request);
    // Comes before the program starts, since a tool may be called as soon as it runs.
    this.#bindScope(executionContext, scope);
    const approvalBridge = await this.#openApprovalBridge(request, instance, executionContext, run);
    // The last look at the signal in this class. From here to startTurn nothing is awaited, so no
    // abort can slip in between.
    signal.throwIfAborted();
    const toolBridge = this.#createToolBridge(instance, request, executionContext, run);
    await this.#parts.adapters
      .get(instance.providerKind)
      .startTurn({
        runId,
        executionId,
        instance,
        request,
        scope,
        executionContext,
        toolBridge,
        approvalBridge,
        emit,
      });
  }

  async #requireReady({ id }: ProviderInstance): Promise<void> {
    // The default steps in for undefined alone. The value is used twice, as the limit and in the
    // complaint, so that the message tells the limit that really held.
    const { probes, startTurnProbeTimeoutMs: timeoutMs = PROBE_TIMEOUT_MS } = this.#parts;
    const complaint = `External runtime readiness probe timed out after ${timeoutMs}ms`;
    const { runtimeState, diagnostic } = await settleWithin(probes.probeInstance(id), timeoutMs, complaint);
    if (runtimeState === "ready") return;
    // The diagnostic code says more than the state, and goes first. Without a diagnostic, or with
    // one that has no code, the message ends with the state itself.
    throw new Error(`External runtime is not ready: ${diagnostic?.diagnosticCode ?? runtimeState}`);
  }

  async #tellEarlierAttachments(
    { threadId, vaultId, datastoreScope, effectiveScopeParams }: ExternalTurnRequest,
    { executionId }: TurnRun,
    hasTool: HasTool,
  ): Promise<string> {
    const { engine } = await this.#parts.getAgent().engine.open();
    // The engine gets null, never undefined, for a conversation outside a project. #bindScope does
    // the same for the tools.
    const projectId = effectiveScopeParams?.projectId?.toString() ?? null;
    const conversation = { executionId, threadId, vaultId, projectId, datastoreScope };
    return engine.tellEarlierAttachments(conversation, hasTool);
  }

  async #addHistory(
    request: ExternalTurnRequest,
    instance: ProviderInstance,
    { runId, executionId, signal }: TurnRun,
  ): Promise<ExternalTurnRequest> {
    const { getAgent, publish } = this.#parts;
    // Handed on as a function, so that the engine is opened here only if assembling the history
    // asks for it.
    const findEngine = async () => (await getAgent().engine.open()).engine;
    const assembled = await assembleConversationHistory(request, instance, findEngine);
    // Stands before the receipt is published, so that a run that has ended announces none.
    signal.throwIfAborted();
    // The receipt is taken out, since it is meant for publishing and not for the program. What
    // remains is laid over the request below, and wins where both have a field of the same name.
    const { contextAssemblyReceipt, ...history } = assembled;
    const refs = { runId, executionId, threadId: request.threadId, vaultId: request.vaultId };
    publishContextAssemblyReceipt(contextAssemblyReceipt, refs, (type, data) =>
      publish(type, data, executionId),
    );
    return { ...request, ...history };
  }

  /** What was asked is there from now on, and so is what is answered, also when the application ends in the middle. */
  async #keepQuestion(
    request: ExternalTurnRequest,
    { executionId, signal, startedAt: askedAt, answer }: TurnRun,
  ): Promise<void> {
    const { threadId, message: prompt, attachments } = request;
    const { engine } = await this.#parts.getAgent().engine.open();
    // Opening the engine may take a while. A run that ended meanwhile stores no question.
    signal.throwIfAborted();
    // Without attachments the key is left out altogether, instead of being there as undefined. An
    // empty list is kept as an empty list.
    const asked = { executionId, threadId, prompt, askedAt, ...(attachments && { attachments }) };
    const question = await engine.persistExternalQuestion(asked);
    // An abort while the question was being stored leaves the question there, but begins no draft.
    signal.throwIfAborted();
    // A function and not a list, because nothing is answered yet. Each call reads the parts that
    // the live answer has by then.
    const getParts = () => answer.listBeginning();
    answer.keepDraft(engine.draftExternalAnswer({ executionId, threadId, question, getParts }));
  }

  /** The tools for attachments have to know the conversation. */
  #bindScope(executionContext: ExecutionContext, scope: ExternalRunScope): void {
    const { vaultId, threadId, scopeParams: effectiveScopeParams, scopeAuthority } = scope;
    // A scope without an authority is left unbound, and the turn goes on all the same.
    if (!scopeAuthority) return;
    const projectId = effectiveScopeParams?.projectId?.toString() ?? null;
    const run = { vaultId, threadId, projectId, scopeAuthority, effectiveScopeParams };
    this.#parts.getAgent().bindRunScope(executionContext, run);
  }

  async #openApprovalBridge(
    { threadId }: Pick<ExternalTurnRequest, "threadId">,
    { displayName: actorName }: ProviderInstance,
    executionContext: ExecutionContext,
    { executionId }: TurnRun,
  ): Promise<ExternalRuntimeApprovalBridge> {
    const { contextService, eventBus, getAgent } = this.#parts;
    // Two identities meet here: the request is made in the context of the run, under the display
    // name of the program, while the response is addressed to the context of the active user.
    return new ExternalRuntimeApprovalBridge({
      eventBus,
      executionId,
      threadId,
      hitlManager: await getAgent().getHITLManager(),
      requestedBy: { ...serializeContext(executionContext), actorName },
      respondTo: serializeContext(await contextService.getActiveUserContext()),
    });
  }

  #createToolBridge(
    { displayName: callerName }: ProviderInstance,
    { threadId, vaultId, scopeLockHash, ...request }: ExternalTurnRequest,
    executionContext: ExecutionContext,
    { runId, executionId, answer }: TurnRun,
  ) {
    // Either list may be absent. They are joined with the summary first, then the history, and the
    // last source number found in them goes to the bridge. This needs the request as it is after
    // #addHistory.
    const { conversationSummary = [], conversationHistory = [] } = request;
    return createRunToolBridge({
      lastSourceNumber: findLastSourceNumber([...conversationSummary, ...conversationHistory]),
      facade: this.#facade,
      sessions: this.#parts.toolSessions,
      callerName,
      // Passes the name of an action on to the live answer, which is how a change made through a
      // tool becomes known there.
      noteChange: (actionName) => answer.noteChange(actionName),
      refs: { runId, executionId, threadId, vaultId, scopeLockHash, executionContext },
    });
  }
}
