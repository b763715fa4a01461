/*
 * Runs the start-up steps one by one in list order, or level by level as the dependency graph
 * arranges them, and decides after a failure whether the start goes on. Each step goes through
 * `#execute`, which wraps its work, from the outside in, in time tracking, a circuit breaker,
 * retries and a time limit. It turns a failure of that work into a result, and the loops above
 * throw the error of a result that halts. `#completed` feeds the progress, and `#underWay` lets
 * `stop` wait for running work.
 */
import type { OperationTimer } from "../../core/events/operation-timer.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { RetryPolicy } from "../../core/retry/retry-policy.ts";
import { withinTime } from "../../core/workers/within-time.ts";
import { messageOf } from "../../libs/message-of.ts";
import { CircuitBreaker, type CircuitState } from "./circuit-breaker.ts";
import { DependencyGraph, type ExecutionLevel } from "./dependency-graph.ts";
import { ErrorDialogManager } from "./error-dialog-manager.ts";
import { ErrorSeverity } from "./error-severity.ts";
import type { StartupContext } from "./startup-context.ts";
import { StartupError } from "./startup-error.ts";
import { DEFAULT_STEP_CONFIG, type StartupStep, type StartupStepConfig } from "./startup-step.ts";
import { StepTimeoutError } from "./step-timeout-error.ts";

export interface PipelineRunnerOptions {
  /** Steps that don't need each other run side by side; otherwise they run in the order of their list. */
  readonly parallelExecution: boolean;
  /** Steps under way at once. */
  readonly maxConcurrency: number;
  /** Under any policy but "halt" no failure ends the run. */
  readonly failurePolicy: string;
  readonly enableRetries: boolean;
  readonly enableCircuitBreakers: boolean;
  /**
   * Only the boxes depend on it; logging and the effect of a severity stay the same.
   */
  readonly showDialogs: boolean;
  /** For whoever shows the progress. */
  readonly showSplash: boolean;
  readonly onProgress: (label: string, percent: number) => void;
}

export interface StepResult {
  readonly stepId: string;
  readonly success: boolean;
  readonly durationMs: number;
  readonly error?: StartupError;
}

interface PlannedStep {
  readonly step: StartupStep;
  readonly config: StartupStepConfig;
}

const DEFAULT_OPTIONS: PipelineRunnerOptions = {
  parallelExecution: false,
  maxConcurrency: 4,
  failurePolicy: "halt",
  enableRetries: true,
  enableCircuitBreakers: true,
  showDialogs: true,
  showSplash: true,
  onProgress: () => {},
};

/**
 * Returned in place of a result once the runner is stopped, so that the run neither goes on nor
 * reports an end to its caller.
 */
const NEVER = new Promise<never>(() => {});

/** Runs the application's start-up steps once, each within its time, its retries and what its failure may do. */
export class UnifiedPipelineRunner {
  readonly #plan: ReadonlyMap<string, PlannedStep>;
  readonly #logger: NamedLogger;
  readonly #perfLogger: OperationTimer | undefined;
  readonly #options: PipelineRunnerOptions;
  readonly #graph: DependencyGraph;
  readonly #retryPolicy = new RetryPolicy();
  readonly #dialogs = new ErrorDialogManager();
  readonly #breakers = new Map<string, CircuitBreaker>();
  /**
   * Also holds steps whose degrading or ignorable failure was passed over, so the progress can
   * still reach 100.
   */
  readonly #completed = new Set<string>();
  readonly #underWay = new Set<Promise<unknown>>();
  #isStopped = false;

  constructor(
    steps: readonly StartupStep[],
    logger: NamedLogger,
    perfLogger?: OperationTimer,
    options: Partial<PipelineRunnerOptions> = {},
  ) {
    this.#logger = logger;
    this.#perfLogger = perfLogger;
    this.#options = { ...DEFAULT_OPTIONS, ...options };
    // Keeps the order of the list, which the sequential run follows. Ids must differ: of two steps
    // with the same id only the later would be kept.
    this.#plan = new Map(steps.map((step) => [step.id, { step, config: this.#readConfig(step) }]));
    this.#graph = new DependencyGraph(
      [...this.#plan].map(([id, { config }]) => ({ id, dependsOn: config.dependencies })),
    );
    // Worked out in sequential mode too, so steps that depend on each other in a circle are
    // refused here at the latest, before any has run.
    const schedule = this.getExecutionSchedule();
    logger.info("Unified pipeline runner initialized", {
      mode: this.#mode,
      levels: schedule.length,
      parallelismFactor: this.#graph.getParallelismFactor().toFixed(2),
      maxConcurrency: this.#options.maxConcurrency,
      totalSteps: steps.length,
      schedule: schedule.map(({ level, stepIds, parallel }) => ({ level, steps: stepIds, parallel })),
    });
  }

  /** Rejects with the failure that ended the run. */
  async run(context: StartupContext): Promise<void> {
    const startedAt = performance.now();
    const outcome = () => ({
      totalDurationMs: Math.round(performance.now() - startedAt),
      completedSteps: this.#completed.size,
    });
    const { parallelExecution } = this.#options;
    this.#logger.info("Starting unified pipeline execution", {
      totalSteps: this.#plan.size,
      mode: this.#mode,
    });
    try {
      await (parallelExecution ? this.#runLevels(context) : this.#runInListOrder(context));
      this.#logger.info("Unified pipeline completed", outcome());
    } catch (error) {
      this.#logger.error("Unified pipeline failed", { ...outcome(), error: messageOf(error) });
      throw error;
    }
  }

  /** Waits for the steps under way. No other begins, and no failure is shown any more. */
  async stop(): Promise<void> {
    // Set before the wait, so that work which fails meanwhile is not tried again and the next step
    // finds the flag.
    this.#isStopped = true;
    // A step's failure doesn't matter here. An open dialog isn't waited for, as the step's own
    // promise has settled by then.
    await Promise.allSettled(this.#underWay);
  }

  getExecutionSchedule(): ExecutionLevel[] {
    return this.#graph.getExecutionLevels();
  }

  getCircuitBreakerStatus(): Map<string, { state: CircuitState; failures: number }> {
    return new Map(
      [...this.#breakers].map(([id, breaker]) => [
        id,
        { state: breaker.getState(), failures: breaker.getFailureCount() },
      ]),
    );
  }

  getCompletedSteps(): Set<string> {
    // A copy, so that callers can't alter the runner's own record.
    return new Set(this.#completed);
  }

  get #mode(): string {
    return this.#options.parallelExecution ? "parallel" : "sequential";
  }

  #readConfig(step: StartupStep): StartupStepConfig {
    // The config is static and so sits on the class. A step made as a plain object has none and
    // gets the defaults.
    const { config } = step.constructor as { readonly config?: Partial<StartupStepConfig> };
    if (!config) {
      this.#logger.warn(`Step "${step.id}" missing static config, using defaults`, { step: step.id });
    }
    return { ...DEFAULT_STEP_CONFIG, ...config };
  }

  async #runInListOrder(context: StartupContext): Promise<void> {
    // Dependencies play no part here; the list itself has to be in a workable order.
    for (const planned of this.#plan.values()) {
      const result = await this.#execute(planned, context);
      if (this.#isHalting(result)) throw result.error;
      this.#reportProgress();
    }
  }

  async #runLevels(context: StartupContext): Promise<void> {
    for (const level of this.getExecutionSchedule()) {
      const results = await this.#runLevel(level, context);
      // Results stand in the order in which the steps ended, so of two halting failures the
      // earlier one ends the run.
      const failure = results.find((result) => this.#isHalting(result));
      if (failure) throw failure.error;
      this.#reportProgress();
    }
  }

  async #runLevel(
    { level, stepIds, parallel }: ExecutionLevel,
    context: StartupContext,
  ): Promise<StepResult[]> {
    const startedAt = performance.now();
    this.#logger.info(`Executing level ${level}`, { level, steps: stepIds, parallel });
    const results: StepResult[] = [];
    const waiting = [...stepIds];
    // One of several loops that share the queue. Taking a step is synchronous, so no two loops get
    // the same one. Each loop looks for a halting failure before it takes another.
    const runWaiting = async () => {
      while (waiting.length > 0 && !results.some((result) => this.#isHalting(result))) {
        const planned = this.#plan.get(waiting.shift()!)!;
        results.push(await this.#execute(planned, context));
      }
    };
    // With five steps and a limit of 4, the fifth goes to whichever loop is free first; surplus
    // loops return at once. Waiting for all of them lets running steps finish after a failure
    // elsewhere.
    await Promise.all(Array.from({ length: this.#options.maxConcurrency }, runWaiting));
    // Says "failed" for any failure, even one the start passes over.
    const outcome = results.every(({ success }) => success) ? "completed" : "failed";
    this.#logger.info(`Level ${level} ${outcome}`, {
      level,
      durationMs: Math.round(performance.now() - startedAt),
      results: results.map(({ stepId, success, durationMs }) => ({
        stepId,
        success,
        durationMs: Math.round(durationMs),
      })),
    });
    return results;
  }

  #isHalting({ stepId, success }: StepResult): boolean {
    // The severity in the config decides, not the one a thrown StartupError carries.
    const { severity } = this.#plan.get(stepId)!.config;
    const endsStart = severity === ErrorSeverity.FATAL || severity === ErrorSeverity.RECOVERABLE;
    return !success && endsStart && this.#options.failurePolicy === "halt";
  }

  async #execute(planned: PlannedStep, context: StartupContext): Promise<StepResult> {
    const { step, config } = planned;
    if (step.whenPossible) await step.whenPossible();
    // Looked up after the wait, since the stop may have come during it.
    if (this.#isStopped) return NEVER;
    const { id: stepId } = step;
    const { displayName, timeoutMs, retryable, maxRetries, severity } = config;
    const startedAt = performance.now();
    context.lifecycle.emit({ type: "step:start", stepId });
    this.#logger.info(`Starting step "${stepId}"`, {
      step: stepId,
      displayName,
      config: { timeoutMs, retryable, maxRetries, severity },
    });
    const work = () => this.#runProtected(planned, context);
    const done = this.#perfLogger ? this.#perfLogger.trackAsync(`startup-step:${stepId}`, work) : work();
    // Entered before the first wait on it, so that a stop at any later moment finds the work.
    this.#underWay.add(done);
    try {
      await done;
    } catch (failure) {
      // A failure after the stop may come from the shutdown itself, so it is neither emitted nor
      // shown.
      if (this.#isStopped) return NEVER;
      // Measured before the failure is handled, so the time the user spends on a dialog isn't
      // counted.
      const durationMs = performance.now() - startedAt;
      context.lifecycle.emit({ type: "step:error", stepId, error: failure, durationMs });
      const error = await this.#handleFailure(planned, failure, durationMs);
      return { stepId, success: false, durationMs, error };
    } finally {
      this.#underWay.delete(done);
    }
    const durationMs = performance.now() - startedAt;
    this.#completed.add(stepId);
    context.lifecycle.emit({ type: "step:success", stepId, durationMs });
    this.#logger.info(`Step "${stepId}" completed`, { step: stepId, durationMs: Math.round(durationMs) });
    return { stepId, success: true, durationMs };
  }

  #runProtected(planned: PlannedStep, context: StartupContext): Promise<void> {
    const work = () => this.#runWithRetries(planned, context);
    // The breaker stands outside the retries: three failed attempts reach it as one rejection.
    return this.#options.enableCircuitBreakers ? this.#breakerOf(planned.step.id).execute(work) : work();
  }

  #breakerOf(stepId: string): CircuitBreaker {
    const breaker = this.#breakers.get(stepId) ?? new CircuitBreaker();
    // Kept by id for `getCircuitBreakerStatus`, which therefore lists only steps that have reached
    // this point.
    this.#breakers.set(stepId, breaker);
    return breaker;
  }

  #runWithRetries({ step, config }: PlannedStep, context: StartupContext): Promise<void> {
    const { retryable, maxRetries, timeoutMs, severity } = config;
    // Each attempt gets its own run and its full time. The limit only sees the promise of the run,
    // so work that timed out may still be going on when the next attempt begins; a retryable step
    // has to bear that.
    const attempt = () =>
      withinTime(timeoutMs, new StepTimeoutError(step.id, timeoutMs, severity), step.run(context));
    if (!this.#options.enableRetries || !retryable || maxRetries <= 0) return attempt();
    return this.#retryPolicy.execute(attempt, (error, failedAttempt) => {
      this.#logger.warn(`Step "${step.id}" failed, retrying`, {
        step: step.id,
        attempt: failedAttempt + 1,
        maxRetries,
        error: messageOf(error),
      });
      // `failedAttempt` counts from 0. With `maxRetries` 1, 0 < 1 allows a second attempt and 1 <
      // 1 ends it.
      return failedAttempt < maxRetries && !this.#isStopped;
    });
  }

  async #handleFailure(
    { step: { id }, config }: PlannedStep,
    failure: unknown,
    durationMs: number,
  ): Promise<StartupError> {
    // Something thrown that is no Error, such as a string, is wrapped so that the log still gets a
    // name, a message and a stack.
    const { name, message, stack } = failure instanceof Error ? failure : new Error(String(failure));
    this.#logger.error(`Step "${id}" failed`, {
      step: id,
      durationMs: Math.round(durationMs),
      error: { name, message, stack },
    });
    // A StartupError, and so a timeout too, keeps its own user message; anything else gets one
    // made from its text.
    const error = failure instanceof StartupError ? failure : toStartupError(id, config, failure);
    const { severity } = config;
    // A recoverable failure matches none of these branches: it isn't shown or marked as completed,
    // and is left to whoever called `run`.
    if (severity === ErrorSeverity.FATAL) {
      await this.#tellUser(() => this.#dialogs.showFatalDialog(error));
    } else if (severity === ErrorSeverity.DEGRADED) {
      // The step's result waits for the answer, so what follows this step begins after the user
      // has pressed "Continue".
      await this.#tellUser(() => this.#dialogs.showDegradedDialog(error));
      this.#logger.warn(`Continuing in degraded mode after "${id}" failure`, { step: id });
      this.#completed.add(id);
    } else if (severity === ErrorSeverity.IGNORABLE) {
      this.#logger.info(`Ignoring non-critical failure in "${id}"`, { step: id });
      this.#completed.add(id);
    }
    return error;
  }

  /** The step's own failure decides what happens next, whether or not it could be shown. */
  async #tellUser(showDialog: () => Promise<unknown>): Promise<void> {
    if (!this.#options.showDialogs) return;
    try {
      await showDialog();
    } catch (error) {
      this.#logger.error("A start-up failure could not be shown to the user", { error });
    }
  }

  #reportProgress(): void {
    const steps = [...this.#plan.values()].map(({ config }) => config);
    const done = [...this.#plan].filter(([id]) => this.#completed.has(id)).map(([, { config }]) => config);
    // Three steps of equal weight give 33, 67 and 100. A total weight of 0 makes 0 / 0, which is
    // NaN and becomes 0.
    const percent = Math.round((100 * totalWeight(done)) / totalWeight(steps)) || 0;
    // The last completed step by its place in the list, which needn't be the one that ended last.
    this.#options.onProgress(done.at(-1)?.displayName ?? DEFAULT_STEP_CONFIG.displayName, percent);
  }
}

function toStartupError(stepId: string, config: StartupStepConfig, cause: unknown): StartupError {
  const { severity, retryable: canRetry, maxRetries } = config;
  const message = messageOf(cause);
  const userMessage = userMessageFor(stepId, message);
  return new StartupError(message, { stepId, severity, canRetry, maxRetries, userMessage, cause });
}

function userMessageFor(stepId: string, message: string): string {
  // The first match wins, so the order of the checks matters: "Database timeout" gets the database
  // text, not the one about time.
  const text = message.toLowerCase();
  const mentions = (...words: string[]) => words.some((word) => text.includes(word));
  if (mentions("sqlite", "database")) {
    return "Database operation failed. The application may need to be restarted.";
  }
  if (mentions("timeout")) {
    return "An operation took too long to complete. Please check your system resources.";
  }
  if (mentions("permission", "eacces")) {
    return "Permission denied. Please check file permissions or run as administrator.";
  }
  if (mentions("enoent", "not found")) return "A required file or directory was not found.";
  // The message itself is shown to the user when no known word is found in it.
  return `The "${stepId}" step failed: ${message}`;
}

function totalWeight(configs: readonly StartupStepConfig[]): number {
  // Starting from 0 lets an empty list weigh 0, as it does while no step is completed.
  return configs.reduce((total, { weight }) => total + weight, 0);
}
