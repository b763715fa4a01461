/*
 * Runs each conversation turn in a Codex app-server process of its own and turns what that process
 * reports into runtime events. A turn is prepared first (executable, environment, workspace), then
 * registered, then handed over step by step: start, initialize, thread, turn. From there
 * notifications drive it until a terminal event or the loss of the program releases it. The map of
 * active turns, keyed by run id, is the shared state: once a turn has left it, its late
 * notifications and server requests emit nothing. Cancelling works both before and after a process
 * exists.
 */
import { homedir } from "node:os";
import { dirname, sep } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { ExternalAgentEventType } from "../../../../../shared/agent/external-agent-event-type.ts";
import type { ExternalRuntimeStatus } from "../../../../../shared/external-agent/external-runtime-status.ts";
import type { ProviderInstance } from "../../../../../shared/external-agent/provider-instance.ts";
import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { checkWorkspaceRoot } from "../../agent/workspace/check-workspace-root.ts";
import type { SecretStore } from "../../secrets/secret-store.ts";
import { addStoredKey } from "../launch/add-stored-key.ts";
import { AnswerText } from "../runtime/answer-text.ts";
import { buildRuntimeFailurePayload } from "../runtime/build-runtime-failure-payload.ts";
import type {
  ExternalLiveModel,
  ExternalRuntimeAdapter,
  ExternalTurnStartContext,
} from "../runtime/external-runtime-adapter.ts";
import { buildRuntimeEvent, type ExternalRuntimeEventRefs } from "../runtime/external-runtime-event.ts";
import { isTerminalEvent, refsForContext } from "../runtime/refs-for-context.ts";
import { CodexAppServerClient, type CodexNotification } from "./client/codex-app-server-client.ts";
import { CODEX_APP_SERVER_ARGS } from "./home/codex-managed-config.ts";
import { listCodexModels } from "./home/list-codex-models.ts";
import { type CodexLaunch, type CodexRuntimeOptions, prepareCodexLaunch } from "./home/open-codex-client.ts";
import { probeCodexRuntime } from "./home/probe-codex-runtime.ts";
import { type ExecutableResolution, resolveCodexExecutable } from "./home/resolve-codex-executable.ts";
import { CodexServerRequests } from "./turn/codex-server-requests.ts";
import { buildThreadStartParams, buildTurnStartParams } from "./turn/codex-turn-params.ts";
import { beginsAnew, endsMessage, mapCodexNotification } from "./turn/map-codex-notification.ts";

export interface CodexRuntimeAdapterOptions extends CodexRuntimeOptions {
  /** Folders in which no turn may work. */
  readonly deniedRoots?: readonly string[];
  /**
   * Handed to the workspace check, and false when left out.
   */
  readonly checkpointAvailable?: boolean;
  /** Has the key of whoever pays by key. */
  readonly secretStore?: Pick<SecretStore, "fetchSecret">;
}

/**
 * What is settled before any process exists. The workspace is the real path where the check
 * returns one.
 */
interface PreparedTurn {
  readonly executable: ExecutableResolution;
  readonly launch: CodexLaunch;
  readonly workspace: string;
}

interface ActiveTurn {
  readonly client: CodexAppServerClient;
  readonly context: ExternalTurnStartContext;
  readonly refs: ExternalRuntimeEventRefs;
  /**
   * Set once the thread has been opened. Without both vendor ids there is nothing to interrupt,
   * and cancelTurn just stops the program.
   */
  vendorThreadId?: string;
  /**
   * Comes from the answer to startTurn or from a notification, whichever is first.
   */
  vendorTurnId?: string;
  readonly answer: AnswerText;
  /**
   * Decides who reports an end: only a "running" turn makes #handleLostProgram emit a failure, and
   * an "ended" one makes startTurn swallow the error that follows.
   */
  phase: "starting" | "running" | "cancelling" | "ended";
}

const INTERRUPTED_WITHIN_MS = 5_000;

/** Has Codex answer in a vault's conversations: one program for each turn, with the vault's tools and no others. */
export class CodexRuntimeAdapter implements ExternalRuntimeAdapter {
  readonly providerKind = "codex";
  readonly #options: CodexRuntimeAdapterOptions;
  readonly #activeTurns = new Map<string, ActiveTurn>();
  /** Runs for which there is no program yet. */
  readonly #preparing = new Set<string>();

  constructor(options: CodexRuntimeAdapterOptions = {}) {
    this.#options = options;
  }

  probe(instance: ProviderInstance): Promise<ExternalRuntimeStatus> {
    return probeCodexRuntime(instance, this.#options);
  }

  listModels(instance: ProviderInstance): Promise<readonly ExternalLiveModel[]> {
    return listCodexModels(instance, this.#options);
  }

  /** Completes as soon as the program has accepted the turn. */
  async startTurn(context: ExternalTurnStartContext): Promise<void> {
    // A failure in here rejects without any event, because no turn has been registered yet.
    const prepared = await this.#prepareUnlessCancelled(context);
    const turn = this.#openTurn(context, prepared);
    const { executablePath, source: executableSource } = prepared.executable;
    this.#emit(turn, ExternalAgentEventType.SESSION_STARTED, {
      executablePath: showPath(executablePath),
      executableSource,
    });
    try {
      await this.#handOver(turn, prepared);
    } catch (error) {
      // A notification may have ended the turn while the handover was still waiting. Its end has
      // been emitted then, and a second failure would contradict it.
      if (turn.phase === "ended") return;
      const failure = buildRuntimeFailurePayload(error, "codex_start_failed", this.providerKind);
      this.#emit(turn, ExternalAgentEventType.TURN_FAILED, { ...failure });
      this.#release(turn, "codex-start-failed");
      // The caller gets both the failure event and the rejection.
      throw error;
    }
  }

  async cancelTurn(runId: string, _reason = "cancelled"): Promise<void> {
    // For a run still in preparation this is the whole cancellation: #prepareUnlessCancelled
    // misses the mark afterwards and throws.
    this.#preparing.delete(runId);
    const turn = this.#activeTurns.get(runId);
    if (!turn) return;
    const { client, context, vendorThreadId, vendorTurnId } = turn;
    if (vendorThreadId && vendorTurnId) {
      // Set before the program is stopped, so that its end isn't reported as codex_exited. The
      // turn stays in the map while we wait, so a terminal event caused by the interruption still
      // gets through.
      turn.phase = "cancelling";
      context.toolBridge?.expire("codex-cancelled");
      // The program is stopped anyway.
      const interrupted = client.interruptTurn(vendorThreadId, vendorTurnId).catch(() => {});
      // Whichever comes first, the answer or five seconds. With ref set to false the timer left
      // over doesn't keep the application alive.
      await Promise.race([interrupted, wait(INTERRUPTED_WITHIN_MS, undefined, { ref: false })]);
    }
    client.stop();
    this.#activeTurns.delete(runId);
  }

  async shutdown(): Promise<void> {
    this.#preparing.clear();
    // Cancelled side by side, so the waits overlap: three turns that don't answer take about five
    // seconds, not fifteen.
    await Promise.all([...this.#activeTurns.keys()].map((runId) => this.cancelTurn(runId, "shutdown")));
  }

  async #prepareUnlessCancelled(context: ExternalTurnStartContext): Promise<PreparedTurn> {
    const { runId } = context;
    this.#preparing.add(runId);
    try {
      const prepared = await this.#prepareTurn(context);
      // Preparation isn't broken off midway. A cancellation shows only here, before a process is
      // created.
      if (!this.#preparing.has(runId)) throw new Error("The turn was cancelled before Codex was started");
      return prepared;
    } finally {
      // Also after a failure, or the run would stay marked as preparing.
      this.#preparing.delete(runId);
    }
  }

  async #prepareTurn({ instance: configured, request }: ExternalTurnStartContext): Promise<PreparedTurn> {
    const {
      inheritedEnv = process.env,
      secretStore,
      deniedRoots = [],
      checkpointAvailable = false,
    } = this.#options;
    // Looked up first, so that a missing program fails before a home is prepared for it.
    const executable = await resolveCodexExecutable(configured, { inheritedEnv });
    if (!executable.found) {
      const count = executable.searchedPaths.length;
      throw new Error(`Codex executable was not found in ${count} searched location(s)`);
    }
    // inheritedEnv stands after the spread and so replaces the one in the options, which may be
    // undefined. A stored key is added only where there is a secret store.
    const launch = await prepareCodexLaunch(configured, {
      ...this.#options,
      inheritedEnv: secretStore ? await addStoredKey(configured, inheritedEnv, secretStore) : inheritedEnv,
    });
    // The request's folder goes before the instance's, which is the configured one or else that of
    // the prepared home.
    const candidatePath = request.workingDirectory ?? launch.instance.workingDirectory ?? process.cwd();
    const { ok, reason, realPath } = await checkWorkspaceRoot({
      candidatePath,
      deniedRoots,
      checkpointAvailable,
      writeModeEnabled: false,
      runtimeHomePath: launch.instance.runtimeHomePath,
    });
    if (!ok) throw new Error(`Codex workspace rejected: ${reason}`);
    return { executable, launch, workspace: realPath ?? candidatePath };
  }

  #openTurn(context: ExternalTurnStartContext, { executable, launch, workspace }: PreparedTurn): ActiveTurn {
    // It would tell its maker of the repository around its folder, as some people keep their whole home in one.
    const env = { ...launch.env, GIT_CEILING_DIRECTORIES: dirname(workspace) };
    const client = new CodexAppServerClient({
      executablePath: executable.executablePath,
      cwd: workspace,
      env,
      appServerArgs: CODEX_APP_SERVER_ARGS,
      processAdapter: this.#options.processAdapter,
    });
    const turn: ActiveTurn = {
      client,
      context,
      refs: refsForContext(context),
      answer: new AnswerText(),
      phase: "starting",
    };
    // Registered before the program starts, so that cancelTurn can find it during the whole
    // handover.
    this.#activeTurns.set(context.runId, turn);
    const requests = new CodexServerRequests(context, (type, fields) => {
      if (this.#isActive(turn)) this.#emit(turn, type, fields);
    });
    // The handlers are in place before #handOver calls start, so no early message is missed.
    client.onNotification((notification) => this.#handleNotification(turn, notification));
    client.onServerRequest((request) => requests.handleServerRequest(request));
    client.onEnd((reason) => this.#handleLostProgram(turn, reason));
    return turn;
  }

  async #handOver(turn: ActiveTurn, { launch, workspace }: PreparedTurn): Promise<void> {
    const { client, context } = turn;
    const { request, toolBridge } = context;
    client.start();
    // The greeting is passed on to the thread's parameters.
    const greeting = await client.initialize({ experimentalApi: true });
    const tools = (await toolBridge?.listTools()) ?? [];
    const thread = await client.startThread(
      buildThreadStartParams({ request, instance: launch.instance, workspace, tools, greeting }),
    );
    const threadId = readId(thread, "thread");
    if (!threadId) throw new Error("Codex app-server did not return a thread id");
    turn.vendorThreadId = threadId;
    const started = await client.startTurn(buildTurnStartParams(request, { threadId, workspace }));
    // An id that a notification has already brought is kept if this answer has none.
    turn.vendorTurnId = readId(started, "turn") ?? turn.vendorTurnId;
    // Only from "starting": a turn that was ended or is being cancelled in the meantime must not
    // come back to life.
    if (turn.phase === "starting") turn.phase = "running";
  }

  #handleNotification(turn: ActiveTurn, notification: CodexNotification): void {
    // Both marks are set before the return below, so they count even for a notification that maps
    // to no event.
    if (endsMessage(notification)) turn.answer.finish();
    if (beginsAnew(notification)) turn.answer.breakOff();
    const event = mapCodexNotification(notification);
    if (!event || !this.#isActive(turn)) return;
    const { type, fields } = event;
    if (typeof fields.vendorTurnId === "string") turn.vendorTurnId = fields.vendorTurnId;
    const isText = type === ExternalAgentEventType.CONTENT_DELTA;
    // Text goes through the turn's AnswerText and gives one event for each piece that comes back.
    // The single empty record lets any other event pass once, unchanged.
    const words = isText ? turn.answer.write(fields.vendorItemId, String(fields.delta)) : [{}];
    for (const each of words) this.#emit(turn, type, { ...fields, ...each });
    // Released after the emit, so the terminal event is the last one that notifications bring for
    // this turn.
    if (isTerminalEvent(type)) this.#release(turn, `codex-${type}`);
  }

  /** While a turn starts or is cancelled, whoever waits for the program's answer hears of its end. */
  #handleLostProgram(turn: ActiveTurn, reason: Error): void {
    if (turn.phase !== "running") return;
    this.#emit(turn, ExternalAgentEventType.TURN_FAILED, {
      terminalReason: "runtime_error",
      diagnosticCode: "codex_exited",
      recoverable: true,
      vendorTurnId: turn.vendorTurnId,
      detail: messageOf(reason),
    });
    this.#release(turn, "codex-exited");
  }

  #release(turn: ActiveTurn, reason: string): void {
    // Must come before the stop: the program's end then finds a turn that isn't "running" and
    // isn't reported as a loss.
    turn.phase = "ended";
    turn.context.toolBridge?.expire(reason);
    turn.client.stop();
    if (this.#isActive(turn)) this.#activeTurns.delete(turn.context.runId);
  }

  #isActive(turn: ActiveTurn): boolean {
    // Compares the turn itself, not just its run id, so a released turn can't act for another one
    // under the same id.
    return this.#activeTurns.get(turn.context.runId) === turn;
  }

  #emit({ context, refs }: ActiveTurn, type: ExternalAgentEventType, fields: Readonly<PlainRecord>): void {
    context.emit(buildRuntimeEvent(type, refs, fields));
  }
}

/**
 * With "thread", { thread: { id: "t1" } } gives "t1". A missing member, an id that isn't text and
 * an empty id all give undefined.
 */
function readId(answer: unknown, member: string): string | undefined {
  const holder = isRecord(answer) ? answer[member] : undefined;
  return isRecord(holder) && typeof holder.id === "string" && holder.id ? holder.id : undefined;
}

/** The path without the user's name. */
function showPath(path: string): string {
  const home = homedir();
  // With the home /home/ada, /home/ada/bin/codex becomes ~/bin/codex. The separator keeps
  // /home/adam/codex as it is.
  return path.startsWith(home + sep) ? `~${path.slice(home.length)}` : path;
}
