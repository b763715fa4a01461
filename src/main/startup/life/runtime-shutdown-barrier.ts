import { DIContainer } from "../../core/container/di-container.ts";
import type { ServiceToken } from "../../core/container/service-token.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { withinTime } from "../../core/workers/within-time.ts";
import { messageOf } from "../../libs/message-of.ts";
import { closeAndQuitSQLite } from "./close-and-quit-sqlite.ts";

const PHASE_TIMEOUT_MS = 10_000;
/** The worker pool alone may take 21 seconds before it gives up. */
const WORK_PHASE_TIMEOUT_MS = 30_000;

/** Each feeds those after it. Databases close only once all of them are quiet. */
const WORK_PHASES: readonly (readonly [phase: string, token: ServiceToken])[] = [
  ["import-v2", ServiceTokens.ImportV2Subsystem],
  ["augmentation", ServiceTokens.AugmentationSubsystem],
  ["datastore", ServiceTokens.DatastoreSubsystem],
  ["worker-pool", ServiceTokens.WorkerPoolSubsystem],
];

/** Stops the long-lived services in order and closes the databases last, once in the process. */
export class RuntimeShutdownBarrier {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.startup.shutdown");
  readonly #container = DIContainer.getInstance();
  #state: "idle" | "running" | "complete" = "idle";
  #inFlightRun: Promise<void> | undefined;
  readonly #toldFirst = new Map<string, () => void>();
  readonly #stoppedFirst = new Map<string, () => Promise<void>>();
  readonly #stoppedLast = new Map<string, () => Promise<void>>();

  /** Whoever needs others hears of the end before any of them stops. Nothing waits for that. */
  tellFirst(phase: string, tell: () => void): void {
    this.#toldFirst.set(phase, tell);
  }

  /** Whatever takes in work stops before the services that do it, in the order of these calls. */
  stopFirst(phase: string, stop: () => Promise<void>): void {
    this.#stoppedFirst.set(phase, stop);
  }

  /** Whatever notes what the others do writes its last rows right before the databases close. */
  stopLast(phase: string, stop: () => Promise<void>): void {
    this.#stoppedLast.set(phase, stop);
  }

  /** All callers share one run. After a failed one, the next call tries again from the first phase. */
  run(reason = "app-quit"): Promise<void> {
    if (this.#state === "complete") return Promise.resolve();
    this.#state = "running";
    this.#inFlightRun ??= this.#runPhases(reason).finally(() => {
      this.#inFlightRun = undefined;
    });
    return this.#inFlightRun;
  }

  isRunning(): boolean {
    return this.#state === "running";
  }

  isComplete(): boolean {
    return this.#state === "complete";
  }

  async #runPhases(reason: string): Promise<void> {
    this.#logger.info("Runtime shutdown barrier starting", { reason });
    for (const [phase, tell] of this.#toldFirst) await this.#runPhase(phase, async () => tell());
    for (const [phase, stop] of this.#stoppedFirst) await this.#runPhase(phase, stop);
    await this.#stopService("scheduler", ServiceTokens.SchedulerSubsystem);
    await this.#stopService("managed-llama-server", ServiceTokens.ManagedLlamaServerRuntime);
    const restless: string[] = [];
    for (const [phase, token] of WORK_PHASES) {
      if (!(await this.#stopService(phase, token, WORK_PHASE_TIMEOUT_MS))) restless.push(phase);
    }
    await this.#disconnectVectorStore();
    for (const [phase, stop] of this.#stoppedLast) await this.#runPhase(phase, stop);
    if (restless.length > 0) {
      throw new Error(`Runtime shutdown did not quiesce ${restless.join(", ")}; skipping SQLite close`);
    }
    await this.#runPhase("sqlite", closeAndQuitSQLite, { isCritical: true });
    this.#state = "complete";
    this.#logger.info("Runtime shutdown barrier complete", { reason });
  }

  /** False when the service may still be at work. */
  async #stopService(phase: string, token: ServiceToken, timeoutMs?: number): Promise<boolean> {
    if (!this.#container.hasBinding(token)) {
      this.#logger.debug("Runtime shutdown phase skipped; service not bound", { phase });
      return true;
    }
    const service = this.#container.resolve(token) as { shutdown?: () => unknown } | undefined;
    if (typeof service?.shutdown !== "function") {
      this.#logger.debug("Runtime shutdown phase skipped; service has no shutdown()", { phase });
      return true;
    }
    return this.#runPhase(phase, async () => service.shutdown?.(), { timeoutMs });
  }

  async #disconnectVectorStore(): Promise<void> {
    const phase = "vector";
    if (!this.#container.hasBinding(ServiceTokens.VectorInfrastructure)) {
      this.#logger.debug("Runtime shutdown phase skipped; vector infra not bound", { phase });
      return;
    }
    await this.#runPhase(phase, async () => {
      const vectors = this.#container.resolve(ServiceTokens.VectorInfrastructure);
      await vectors.provider.disconnect();
      await vectors.shutdown();
    });
  }

  async #runPhase(
    phase: string,
    work: () => Promise<unknown>,
    { timeoutMs = PHASE_TIMEOUT_MS, isCritical = false } = {},
  ): Promise<boolean> {
    this.#logger.info("Runtime shutdown phase starting", { phase });
    try {
      await runShutdownPhaseWithTimeout(work(), timeoutMs, phase);
      this.#logger.info("Runtime shutdown phase complete", { phase });
      return true;
    } catch (error) {
      this.#logger.error("Runtime shutdown phase failed", { phase, error: messageOf(error) });
      if (isCritical) throw error;
      return false;
    }
  }
}

/** Work that takes too long goes on in the background. */
export function runShutdownPhaseWithTimeout<Result>(
  work: Promise<Result>,
  timeoutMs: number,
  phase: string,
): Promise<Result> {
  const message = `Runtime shutdown phase '${phase}' exceeded ${timeoutMs}ms timeout`;
  return withinTime(timeoutMs, message, work);
}

let barrier: RuntimeShutdownBarrier | undefined;

/** The one of this process. */
export function getRuntimeShutdownBarrier(): RuntimeShutdownBarrier {
  barrier ??= new RuntimeShutdownBarrier();
  return barrier;
}
