/*
 * Runs a conversation's turn through the Claude program and passes on what it says as events. A
 * turn goes from the policy check through launch preparation and the workspace check to a query,
 * whose events are read until the stream ends. The map of active turns is the shared state: a turn
 * counts only while its own object stands there under its run id. Ending, cancelling and failing
 * take it out, and from then on its events are dropped and its errors swallowed.
 */
import { ExternalAgentEventType } from "../../../../../shared/agent/external-agent-event-type.ts";
import type { ExternalRuntimeStatus } from "../../../../../shared/external-agent/external-runtime-status.ts";
import type { ProviderInstance } from "../../../../../shared/external-agent/provider-instance.ts";
import type { PlainRecord } from "../../../../../shared/values.ts";
import { digestOf } from "../../agent/memory/digest.ts";
import { checkWorkspaceRoot } from "../../agent/workspace/check-workspace-root.ts";
import { buildRuntimeFailurePayload } from "../runtime/build-runtime-failure-payload.ts";
import type {
  ExternalLiveModel,
  ExternalRuntimeAdapter,
  ExternalTurnStartContext,
} from "../runtime/external-runtime-adapter.ts";
import { buildRuntimeEvent, type ExternalRuntimeEventRefs } from "../runtime/external-runtime-event.ts";
import { isTerminalEvent, refsForContext } from "../runtime/refs-for-context.ts";
import {
  type ClaudeQuery,
  type ClaudeQueryRequest,
  claudeAgentClient,
} from "./client/claude-agent-client.ts";
import { ClaudeSubscriptionPolicyGate } from "./home/claude-subscription-policy-gate.ts";
import { type ClaudeModelListOptions, listClaudeModels } from "./home/list-claude-models.ts";
import { prepareClaudeLaunch } from "./home/prepare-claude-launch.ts";
import { type ClaudeProbeOptions, probeClaudeRuntime } from "./home/probe-claude-runtime.ts";
import { buildClaudeQuery } from "./turn/build-claude-query.ts";
import { readClaudeEvents } from "./turn/read-claude-events.ts";

export interface ClaudeRuntimeAdapterOptions extends ClaudeProbeOptions, ClaudeModelListOptions {
  /** Folders in which no turn may work. */
  readonly deniedRoots?: readonly string[];
  readonly checkpointAvailable?: boolean;
}

interface ActiveTurn {
  readonly context: ExternalTurnStartContext;
  refs: ExternalRuntimeEventRefs;
  readonly abortController: AbortController;
  readonly cancelled: Promise<void>;
  readonly resolveCancelled: () => void;
  /**
   * Missing until the program has been started, so a cancellation before that has nothing to
   * close.
   */
  query?: ClaudeQuery;
}

/** Has Claude answer in a vault's conversations: one program for each turn, with the vault's tools and no others. */
export class ClaudeRuntimeAdapter implements ExternalRuntimeAdapter {
  readonly providerKind = "claude";
  readonly #options: ClaudeRuntimeAdapterOptions;
  readonly #activeTurns = new Map<string, ActiveTurn>();

  constructor(options: ClaudeRuntimeAdapterOptions = {}) {
    this.#options = options;
  }

  probe(instance: ProviderInstance): Promise<ExternalRuntimeStatus> {
    return probeClaudeRuntime(instance, this.#options);
  }

  listModels(instance: ProviderInstance): Promise<readonly ExternalLiveModel[]> {
    return listClaudeModels(instance, this.#options);
  }

  /** Completes when the program has said all, or the turn is cancelled. */
  async startTurn(context: ExternalTurnStartContext): Promise<void> {
    const { sdkClient = claudeAgentClient } = this.#options;
    const policyGate = this.#options.policyGate ?? new ClaudeSubscriptionPolicyGate();
    // Throws before the turn is registered, so a refusal emits no event and leaves nothing to
    // clean up.
    await policyGate.assertCanStartSubscriptionRun();
    const turn = this.#openTurn(context);
    // Comes before the launch is prepared, so a workspace that is turned down shows as the failure
    // of a session that had started.
    this.#emit(turn, ExternalAgentEventType.SESSION_STARTED, { policySource: policyGate.resolve() });
    try {
      const request = await this.#prepareQuery(turn);
      if (!this.#isActive(turn)) return;
      turn.query = await sdkClient.query(request);
      // Cancelled while the program was starting: cancelTurn had no query to close yet, so it is
      // closed here.
      if (!this.#isActive(turn)) return turn.query.close?.();
      // Cancelling settles the race even when the program says nothing more. Otherwise reading
      // goes on to the end of the stream, which can come after the terminal event has taken the
      // turn out.
      await Promise.race([this.#consumeQuery(turn, turn.query), turn.cancelled]);
      // A terminal event would have removed the turn, so one still active here saw its stream run
      // dry without a result. The catch below reports it.
      if (this.#isActive(turn)) throw new Error("Claude ended without a result");
    } catch (error) {
      // What follows its end, or its being cancelled, is no failure of the turn.
      if (!this.#isActive(turn)) return;
      const failure = buildRuntimeFailurePayload(error, "claude_start_failed", this.providerKind);
      this.#emit(turn, ExternalAgentEventType.TURN_FAILED, { ...failure });
      context.toolBridge?.expire("claude-start-failed");
      throw error;
    } finally {
      // Compares the object, not just the id, so a later turn under the same run id keeps its
      // entry.
      if (this.#isActive(turn)) this.#activeTurns.delete(context.runId);
    }
  }

  async cancelTurn(runId: string, _reason = "cancelled"): Promise<void> {
    const turn = this.#activeTurns.get(runId);
    if (!turn) return;
    // Taken out first: the abort and the close can make the reading fail, and startTurn ignores an
    // error only when the turn is no longer active.
    this.#activeTurns.delete(runId);
    turn.abortController.abort();
    turn.query?.close?.();
    turn.resolveCancelled();
  }

  async shutdown(): Promise<void> {
    await Promise.all([...this.#activeTurns.keys()].map((runId) => this.cancelTurn(runId, "shutdown")));
  }

  #openTurn(context: ExternalTurnStartContext): ActiveTurn {
    // cancelTurn resolves this promise and nothing rejects it, so startTurn completes normally for
    // a cancelled turn.
    const { promise: cancelled, resolve: resolveCancelled } = Promise.withResolvers<void>();
    const abortController = new AbortController();
    const turn: ActiveTurn = {
      context,
      refs: refsForContext(context),
      abortController,
      cancelled,
      resolveCancelled,
    };
    this.#activeTurns.set(context.runId, turn);
    return turn;
  }

  async #prepareQuery(turn: ActiveTurn): Promise<ClaudeQueryRequest> {
    const { deniedRoots = [], checkpointAvailable = false } = this.#options;
    const { context, abortController } = turn;
    const { instance, env, configDeniedRoots } = await prepareClaudeLaunch(context.instance, this.#options);
    // The request's folder goes first, then that of the prepared instance, which may differ from
    // context.instance, then the process's own.
    const candidatePath = context.request.workingDirectory ?? instance.workingDirectory ?? process.cwd();
    const { ok, reason, realPath } = await checkWorkspaceRoot({
      candidatePath,
      checkpointAvailable,
      writeModeEnabled: false,
      deniedRoots: [...deniedRoots, ...configDeniedRoots],
      runtimeHomePath: instance.runtimeHomePath,
    });
    if (!ok) throw new Error(`Claude workspace rejected: ${reason}`);
    return buildClaudeQuery(context, {
      workspace: realPath ?? candidatePath,
      env,
      abortController,
      // What the builder reports passes the same check as the stream, so it too falls silent once
      // the turn is over.
      emit: (type, fields) => this.#emit(turn, type, fields),
    });
  }

  async #consumeQuery(turn: ActiveTurn, query: ClaudeQuery): Promise<void> {
    for await (const { type, fields, sessionId } of readClaudeEvents(query)) {
      // Nothing follows the end of a turn. It is read all the same until the program has ended, too.
      if (!this.#isActive(turn)) continue;
      // Set before the emit, so the event that brings the session id already carries its digest.
      if (sessionId) turn.refs = { ...turn.refs, vendorSessionHash: digestOf(sessionId) };
      this.#emit(turn, type, fields);
      // Must follow the emit, which would drop the terminal event if the turn had been taken out
      // before.
      if (isTerminalEvent(type)) this.#cleanupTerminalEvent(turn, type);
    }
  }

  #cleanupTerminalEvent({ context, query }: ActiveTurn, type: ExternalAgentEventType): void {
    context.toolBridge?.expire(type);
    this.#activeTurns.delete(context.runId);
    // It has a moment to end by itself. Nobody would stop it later.
    query?.close?.();
  }

  #isActive(turn: ActiveTurn): boolean {
    return this.#activeTurns.get(turn.context.runId) === turn;
  }

  /** Nothing is told of a turn that has ended or was cancelled. */
  #emit(turn: ActiveTurn, type: ExternalAgentEventType, fields: Readonly<PlainRecord>): void {
    if (this.#isActive(turn)) turn.context.emit(buildRuntimeEvent(type, turn.refs, fields));
  }
}
