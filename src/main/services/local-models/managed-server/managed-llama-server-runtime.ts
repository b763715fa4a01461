/*
 * Starts, shares and stops one model server process and reports its state. A start goes through
 * ServerLauncher; its process is held in #starting until it proves ready, then in #running, from
 * which readEndpoint takes address and key. At most one start and one shutdown are under way at a
 * time, kept as promises that later callers share or wait for. State changes go through the
 * journal, which also holds the diagnostics. A failed start comes back as a result, whereas a
 * failed shutdown rejects and leaves the process where the next attempt finds it.
 */
import { MODEL_CAPABILITIES } from "../../../../../shared/models/model-info.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { withinTime } from "../../../core/workers/within-time.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { createProcessHandle } from "./create-process-handle.ts";
import type { LaunchSteps } from "./launch-steps.ts";
import type { ManagedEndpointReading } from "./managed-endpoint.ts";
import type {
  ManagedRuntimeDiagnostics,
  ManagedRuntimeEvent,
  ManagedRuntimeStartResult,
} from "./managed-runtime-diagnostics.ts";
import { ManagedRuntimeJournal } from "./managed-runtime-journal.ts";
import type { ManagedRuntimeLaunchInput } from "./managed-runtime-launch-input.ts";
import { managedRuntimeLaunchKey } from "./managed-runtime-launch-key.ts";
import {
  disposeProcess,
  hasEnded,
  type ManagedRuntimeProcessHandle,
} from "./managed-runtime-process-handle.ts";
import { ManagedRuntimeTimeoutError } from "./managed-runtime-timeout-error.ts";
import type { LaunchedServer, StartProblem } from "./server-launcher.ts";
import type { ProcessEnd } from "./spawn-sidecar-process.ts";
import { toResourcePolicyDiagnostics } from "./to-resource-policy-diagnostics.ts";

/**
 * Launch steps given here are handed on to ServerLauncher; the other parts serve the journal and
 * the log.
 */
export interface ManagedLlamaServerRuntimeParts extends Partial<LaunchSteps> {
  readonly now?: () => number;
  readonly logger?: NamedLogger;
  readonly emitEvent?: (event: ManagedRuntimeEvent) => void;
}

// Both fit into the time that the application takes to quit.
const SHUTDOWN_TIMEOUT_MS = 5_000;
/**
 * This is the wait after SIGKILL. With the default above, one stop can take 5 + 2 = 7 seconds.
 */
const KILL_GRACE_MS = 2_000;

const PROVIDER_ID = "managed-llama-server";
const RESTART = "Restart managed runtime before routing more local-server requests to this endpoint.";
const RETRY_SHUTDOWN =
  "Retry shutdown; if the process remains alive, collect sidecar diagnostics before forcing application exit.";
const CHECK_AND_RETRY = "Check the selected model and the server's log, then start managed runtime again.";

/** Runs the application's own model server: one at most, started when it is needed and gone with the application. */
export class ManagedLlamaServerRuntime {
  readonly #journal: ManagedRuntimeJournal;
  readonly #logger: NamedLogger;
  readonly #ownSteps: Partial<LaunchSteps>;
  /**
   * Holds a server from confirmed readiness until it has stopped or been lost. A stop that fails
   * leaves it here.
   */
  #running: ManagedRuntimeProcessHandle | undefined;
  /**
   * Holds a spawned process that isn't known to be ready, so that a shutdown can reach it while
   * #startOnce still waits.
   */
  #starting: ManagedRuntimeProcessHandle | undefined;
  /**
   * The key tells callers who want this same server from those who want another.
   */
  #startPromise:
    | { readonly launchKey: string; readonly promise: Promise<ManagedRuntimeStartResult> }
    | undefined;
  #startupAbortController: AbortController | undefined;
  #shutdownPromise: Promise<void> | undefined;

  constructor({
    now = Date.now,
    logger,
    emitEvent = () => {},
    ...ownSteps
  }: ManagedLlamaServerRuntimeParts = {}) {
    this.#logger =
      logger ?? OTelLoggerFactory.getLogger("kestrune.services.agent.local-server.managed-runtime");
    this.#journal = new ManagedRuntimeJournal(now, this.#logger, emitEvent);
    this.#ownSteps = ownSteps;
  }

  getDiagnostics(): ManagedRuntimeDiagnostics {
    return this.#journal.diagnostics;
  }

  /** Where requests can be sent at the moment. */
  readEndpoint(): ManagedEndpointReading {
    // A server that is stopping or has ended counts as absent, so no new request is sent to it.
    const server = this.#findReady();
    if (!server) return { ok: false, message: `managed llama-server is ${this.#journal.state}` };
    const { securityPolicy, baseUrl, input } = server;
    const { policy, artifact } = input;
    const { auth } = securityPolicy;
    return {
      ok: true,
      endpoint: {
        baseUrl,
        providerId: PROVIDER_ID,
        runtimeId: artifact.id,
        selectedModelId: policy.selectedModelId,
        apiKey: auth.mode === "bearer-token" ? auth.apiKey : undefined,
        requestPolicy: {
          parallelSlots: policy.parallelSlots,
          queueDepth: policy.queueDepth,
          queueWaitTimeoutMs: policy.queueWaitTimeoutMs,
          requestTimeoutMs: policy.requestTimeoutMs,
          streamIdleTimeoutMs: policy.streamIdleTimeoutMs,
        },
        contextWindow: policy.contextTokens,
        maxOutput: policy.maxOutputTokens,
        capabilities: MODEL_CAPABILITIES.filter((capability) => policy.capabilities.includes(capability)),
      },
    };
  }

  /** Callers that want the same server share it, and its start. Any other server is stopped first. */
  async start(input: ManagedRuntimeLaunchInput): Promise<ManagedRuntimeStartResult> {
    const launchKey = managedRuntimeLaunchKey(input);
    // Others may start or stop it during each wait.
    for (;;) {
      const ready = this.#findReady();
      if (ready?.launchKey === launchKey) return this.#describeReady(ready);
      // With nothing in flight the loop ends, even if a server with another key is running:
      // #startOnce stops that one.
      const inFlight = this.#startPromise;
      // A shutdown under way comes first even for an equal key, since it is aborting the start in
      // flight. Its failure is passed over here because #startOnce tries again to stop whatever is
      // left.
      if (this.#shutdownPromise) await this.#shutdownPromise.catch(() => {});
      else if (inFlight?.launchKey === launchKey) return inFlight.promise;
      else if (!inFlight) break;
      else if (!(await this.#hasShutDown())) return this.#failedStartResult();
    }
    // There is no wait between leaving the loop and setting #startPromise, so no other caller can
    // begin a second start in between.
    const promise = this.#startOnce(input, launchKey).finally(() => {
      this.#startPromise = undefined;
    });
    this.#startPromise = { launchKey, promise };
    return promise;
  }

  /** Fails when the server doesn't stop. The next call tries again. */
  shutdown(): Promise<void> {
    // It is forgotten once settled, whether it succeeded or not, so that a later call begins a new
    // attempt.
    this.#shutdownPromise ??= this.#shutDown().finally(() => {
      this.#shutdownPromise = undefined;
    });
    return this.#shutdownPromise;
  }

  /**
   * The abort goes first, so that a start which has no process yet, or waits for readiness, learns
   * that it is no longer wanted.
   */
  async #shutDown(): Promise<void> {
    this.#startupAbortController?.abort();
    await this.#stopStarting();
    // #startOnce turns errors into results, so this waits for its end, not its success. A start
    // that got through despite the abort has put its server into #running, which is therefore
    // looked at only afterwards.
    await this.#startPromise?.promise;
    this.#forgetStarting();
    if (this.#running) await this.#stopRunning(this.#running);
    else this.#journal.transition("idle", "shutdown-without-process");
  }

  async #hasShutDown(): Promise<boolean> {
    // The failure has been recorded in the journal by then, where #failedStartResult finds it.
    try {
      await this.shutdown();
      return true;
    } catch {
      return false;
    }
  }

  #findReady(): ManagedRuntimeProcessHandle | undefined {
    const server = this.#running;
    // The state alone isn't enough: the process may have ended before the state was changed.
    return this.#journal.state === "ready" && server && !hasEnded(server) ? server : undefined;
  }

  #describeReady({ baseUrl, securityPolicy }: ManagedRuntimeProcessHandle): ManagedRuntimeStartResult {
    return { ok: true, baseUrl, auth: securityPolicy.auth, diagnostics: this.getDiagnostics() };
  }

  async #startOnce(input: ManagedRuntimeLaunchInput, launchKey: string): Promise<ManagedRuntimeStartResult> {
    // This is set before the first wait, so a shutdown that follows at once has something to
    // abort.
    const startup = new AbortController();
    this.#startupAbortController = startup;
    const startedAt = this.#journal.now();
    try {
      // The earlier server must be gone before #noteLaunch replaces its diagnostics; a failure to
      // stop it thus still names its own artifact and model.
      if (!(await this.#hasStoppedEarlierServer())) return this.#failedStartResult();
      this.#noteLaunch(input);
      // The import stands inside the try, so that a failure to load the module also becomes a
      // failed result.
      const { ServerLauncher } = await import("./server-launcher.ts");
      const launcher = new ServerLauncher(this.#ownSteps, startup.signal);
      // The callback puts the process into #starting during the launch, before readiness is looked
      // into.
      const launch = await launcher.launch(input, (server) => this.#follow(server, input, launchKey));
      if ("reason" in launch) return this.#failStart(launch, startedAt);
      const server = launch.handle;
      const problem = await launcher.findStartProblem(server);
      if (problem) {
        // The process is stopped before the failure is recorded. If that fails too, the answer
        // tells of both problems.
        const failedCleanup = await this.#cleanupFailedStartup(server, startedAt, problem);
        return failedCleanup ?? this.#failStart(problem, startedAt);
      }
      // From here to the return nothing waits, so nobody sees the server in neither field or in a
      // state that doesn't fit.
      this.#starting = undefined;
      this.#running = server;
      this.#journal.transition("ready", "readiness-confirmed");
      return this.#describeReady(server);
    } catch (error) {
      const message = `Managed llama-server could not be started: ${messageOf(error)}`;
      return this.#failStart({ reason: "startup-error", message }, startedAt);
    } finally {
      // A probe may still be asking a server that is gone.
      startup.abort();
      this.#startupAbortController = undefined;
    }
  }

  /** There may be one under another identity, or one that didn't stop when it should. */
  async #hasStoppedEarlierServer(): Promise<boolean> {
    // This must not call shutdown(): that would abort this very start and then wait for
    // #startPromise, which is waiting here.
    try {
      await this.#stopStarting();
      this.#forgetStarting();
      if (this.#running) await this.#stopRunning(this.#running);
      return true;
    } catch {
      return false;
    }
  }

  #noteLaunch({ artifact, policy }: ManagedRuntimeLaunchInput): void {
    const { state, lastFailure } = this.#journal.diagnostics;
    const { id: artifactId, version, backend } = artifact;
    // Leaving out `process` drops the pid and exit code of the earlier server. The artifact and
    // model must be in place before anything can fail, since createFailure takes its ids from
    // them.
    this.#journal.diagnostics = {
      state,
      artifact: { artifactId, version, backend },
      resourcePolicy: toResourcePolicyDiagnostics(policy),
      ...(lastFailure && { lastFailure }),
    };
    this.#journal.transition("starting", "startup-requested");
  }

  #follow(
    { child, securityPolicy, hiddenTexts }: LaunchedServer,
    input: ManagedRuntimeLaunchInput,
    launchKey: string,
  ): ManagedRuntimeProcessHandle {
    // The texts to hide come before the handle, so that failures from now on are masked with this
    // server's secrets and not the last one's.
    this.#journal.hiddenTexts = hiddenTexts;
    this.#journal.noteProcess({ pid: child.pid });
    const { shutdownTimeoutMs = SHUTDOWN_TIMEOUT_MS } = input;
    this.#starting = createProcessHandle(
      { child, baseUrl: securityPolicy.baseUrl, launchKey, input, securityPolicy, shutdownTimeoutMs },
      this.#journal,
      {
        // Both may be called at any time in the life of the process; #recordLoss ignores what
        // comes before readiness or during a wanted stop.
        onEnd: (server, end) => this.#recordProcessExitAfterReady(server, end),
        onError: (server, error) => this.#recordProcessErrorAfterReady(server, error),
      },
    );
    return this.#starting;
  }

  #recordProcessExitAfterReady(server: ManagedRuntimeProcessHandle, { code, signal }: ProcessEnd): void {
    this.#recordLoss(server, {
      reason: "process-exited-after-ready",
      message: "Managed llama-server exited after readiness completed.",
      exitCode: code,
      signal,
    });
  }

  #recordProcessErrorAfterReady(server: ManagedRuntimeProcessHandle, error: Error): void {
    this.#recordLoss(server, {
      reason: "process-error-after-ready",
      message: `Managed llama-server emitted a process error after readiness: ${error.message}`,
      cause: error.message,
    });
  }

  // Exit and close both come for one process.
  #recordLoss(server: ManagedRuntimeProcessHandle, problem: StartProblem): void {
    // The first report clears #running, so the second one for the same process ends here. Before
    // readiness #running isn't this server either, and the start itself reports the failure.
    if (this.#running !== server || server.stopping) return;
    this.#running = undefined;
    disposeProcess(server);
    this.#journal.fail(problem.reason, { ...problem, remediation: RESTART });
  }

  async #stopStarting(): Promise<void> {
    const server = this.#starting;
    // The handle is left in #starting, because #startOnce may still be working with it.
    // #forgetStarting removes it later.
    if (!server || hasEnded(server)) return;
    this.#journal.transition("stopping", "shutdown-starting-process");
    try {
      await this.#stopProcess(server);
    } catch (error) {
      this.#recordShutdownFailure(error);
      throw error;
    }
  }

  #forgetStarting(): void {
    // A process that is still alive is kept, as this is the only reference by which the next start
    // or shutdown can stop it.
    if (!this.#starting || !hasEnded(this.#starting)) return;
    disposeProcess(this.#starting);
    this.#starting = undefined;
  }

  async #stopRunning(server: ManagedRuntimeProcessHandle): Promise<void> {
    // Leaving "ready" at once makes #findReady answer nothing while the server is still stopping.
    this.#journal.transition("stopping", "shutdown-requested");
    try {
      if (!hasEnded(server)) await this.#stopProcess(server);
      disposeProcess(server);
      this.#running = undefined;
      this.#journal.transition("idle", "shutdown-complete");
      // An idle runtime has no process to show, while the artifact and any last failure stay.
      const { process: _process, ...rest } = this.#journal.diagnostics;
      this.#journal.diagnostics = rest;
    } catch (error) {
      this.#recordShutdownFailure(error);
      throw error;
    }
  }

  /** Asks only once, however many want it: the server takes a second request for an order to drop everything. */
  #stopProcess(server: ManagedRuntimeProcessHandle): Promise<void> {
    // Clearing it when settled lets a later call send the signals again after a stop that failed.
    server.stop ??= stopProcess(server).finally(() => {
      server.stop = undefined;
    });
    return server.stop;
  }

  /** Answers only when the process could not be stopped. */
  async #cleanupFailedStartup(
    server: ManagedRuntimeProcessHandle,
    startedAt: number,
    { message, cause = message }: StartProblem,
  ): Promise<ManagedRuntimeStartResult | undefined> {
    try {
      if (!hasEnded(server)) await this.#stopProcess(server);
    } catch (error) {
      const reason = messageOf(error);
      this.#logger.error("managed llama-server cleanup after failed startup failed", { error: reason });
      // The cause joins both problems: "probe failed" and "no exit" become "probe failed: no
      // exit". A problem without a cause contributes its message.
      const problem = {
        reason: reasonOfFailedStop(error),
        message: `Managed llama-server startup failed and cleanup did not stop the process: ${reason}`,
        cause: `${cause}: ${reason}`,
      };
      return this.#failStart(problem, startedAt, RETRY_SHUTDOWN);
    }
    this.#forgetStarting();
    return undefined;
  }

  #failStart(
    problem: StartProblem,
    startedAt: number,
    remediation = CHECK_AND_RETRY,
  ): ManagedRuntimeStartResult {
    const { reason, message, cause, exitCode, signal } = problem;
    const elapsedMs = this.#journal.now() - startedAt;
    const fields = { reason, message, remediation, elapsedMs, cause, exitCode, signal };
    // The diagnostics are read only after this, so they already contain the failure and the state
    // "failed".
    const failure = this.#journal.fail("startup-failed", fields);
    return { ok: false, failure, diagnostics: this.getDiagnostics() };
  }

  /**
   * Used when an earlier server could not be stopped. That has normally been recorded as the last
   * failure; the substitute is only created, without a change of state.
   */
  #failedStartResult(): ManagedRuntimeStartResult {
    const diagnostics = this.getDiagnostics();
    const failure =
      diagnostics.lastFailure ??
      this.#journal.createFailure({
        reason: "process-stop-failed",
        message: "Managed llama-server runtime could not prepare for startup.",
        remediation: "Retry managed runtime startup after the previous sidecar process has stopped.",
      });
    return { ok: false, failure, diagnostics };
  }

  #recordShutdownFailure(error: unknown): void {
    const cause = messageOf(error);
    // The handle stays in its field, which is what makes the advised retry possible.
    this.#journal.fail("shutdown-failed", {
      reason: reasonOfFailedStop(error),
      message: `Managed llama-server runtime did not stop cleanly: ${cause}`,
      remediation: RETRY_SHUTDOWN,
      cause,
    });
  }
}

async function stopProcess(server: ManagedRuntimeProcessHandle): Promise<void> {
  const { child, shutdownTimeoutMs, exitPromise, closePromise } = server;
  // Either event is enough, so an output stream that stays open doesn't hold up a stop once the
  // process has exited.
  const end = Promise.race([exitPromise, closePromise]);
  // This precedes the signal, so that the exit it brings about isn't recorded as a loss.
  server.stopping = true;
  child.kill("SIGTERM");
  try {
    await withinTime(shutdownTimeoutMs, `The process did not exit within ${shutdownTimeoutMs}ms.`, end);
  } catch (error) {
    child.kill("SIGKILL");
    // The error keeps the first message, so with a limit of 10ms it says 10ms although the kill
    // was given 2 seconds more. Its class is what marks it as a timeout for reasonOfFailedStop.
    await withinTime(KILL_GRACE_MS, new ManagedRuntimeTimeoutError(messageOf(error)), end);
  }
}

/**
 * Other errors, such as one thrown while sending a signal, count as a failed stop and not as a
 * timeout.
 */
function reasonOfFailedStop(error: unknown): string {
  return error instanceof ManagedRuntimeTimeoutError ? "shutdown-timeout" : "process-stop-failed";
}
