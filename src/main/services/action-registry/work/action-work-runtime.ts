/*
 * Runs the long work of actions by their descriptors and records it as jobs in a store. After
 * refusing unfit work, execute runs it without a record, runs a recorded job while the caller
 * waits, or queues the job and returns a provisional value. A recorded run has an AbortController,
 * which cancelJob and shutdown abort. Changes to jobs pass through one chain in #change, which
 * reads the job anew before deciding and leaves it alone once it has ended or the runtime is shut
 * down. Access checks look at the active vault first, then at the actor.
 */
import { randomUUID } from "node:crypto";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { combineSignals } from "../combine-signals.ts";
import {
  type ActionWorkContext,
  type ActionWorkDescriptor,
  type ActionWorkHandlerRequest,
  type ActionWorkOutput,
  type ActionWorkResultSink,
  type KeptOutput,
  keepsJobRecord,
  requiresCorrelation,
} from "./action-work-descriptor.ts";
import { ActionWorkDescriptorRegistry } from "./action-work-descriptor-registry.ts";
import { type ActionWorkExecutionMode, type ActionWorkJob, isTerminal } from "./action-work-job.ts";
import { ActionWorkQueue } from "./action-work-queue.ts";
import { ActionWorkRuntimeError } from "./action-work-runtime-error.ts";
import type { ActionWorkJobFilter, ActionWorkJobPatch, ActionWorkStore } from "./action-work-store.ts";
import { type ModelVisibleJob, toModelVisibleJob } from "./action-work-views.ts";
import { describeNewJob } from "./describe-new-job.ts";
import { InMemoryActionWorkStore } from "./in-memory-action-work-store.ts";

export interface ActionWorkRuntimeOptions {
  readonly descriptorRegistry?: ActionWorkDescriptorRegistry;
  readonly store?: ActionWorkStore;
  /** How many queued jobs are worked on at the same time. */
  readonly queueConcurrency?: number;
}

/**
 * Work without a record yields the value alone. For queued work the value is provisional, and the
 * result has to be read from the job later.
 */
export interface ActionWorkOutcome {
  readonly value: unknown;
  readonly job?: ActionWorkJob;
  readonly modelVisible?: ModelVisibleJob;
}

/**
 * What a run needs, held together because queued work outlives the call that brought it.
 */
interface Work {
  readonly descriptor: ActionWorkDescriptor;
  readonly input: unknown;
  readonly actionContext: ActionWorkContext;
}

const DEFAULT_QUEUE_CONCURRENCY = 2;
/**
 * Other modes are refused before a job exists. Of these, durable goes to the queue and the rest is
 * done while the caller waits.
 */
const RUNNABLE_MODES: readonly ActionWorkExecutionMode[] = ["sync", "durable", "model", "adapter"];

/** Does the long work of actions, at once or later, and keeps a record of it that its owner can follow and cancel. */
export class ActionWorkRuntime {
  readonly descriptors: ActionWorkDescriptorRegistry;
  readonly #queue: ActionWorkQueue;
  /**
   * By job id, from the start of #run to its end. An entry tells cancelJob that there is a run to
   * abort.
   */
  readonly #controllers = new Map<string, AbortController>();
  /** The actions of the jobs that are queued, or worked on in the background. */
  readonly #queued = new Map<string, string>();
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.action-work");
  #store: ActionWorkStore;
  /**
   * Never rejects, so that a failed change does not block those after it.
   */
  #lastChange: Promise<unknown> = Promise.resolve();
  /**
   * Set by shutdown and never taken back.
   */
  #isShutDown = false;

  constructor(options: ActionWorkRuntimeOptions = {}) {
    this.descriptors = options.descriptorRegistry ?? new ActionWorkDescriptorRegistry();
    this.#store = options.store ?? new InMemoryActionWorkStore();
    this.#queue = new ActionWorkQueue(options.queueConcurrency ?? DEFAULT_QUEUE_CONCURRENCY);
  }

  get store(): ActionWorkStore {
    return this.#store;
  }

  /** Nothing is carried over. */
  replaceStore(store: ActionWorkStore): void {
    // A job still under way would be looked for in the new store and end with job-not-found.
    if (this.#controllers.size > 0 || !this.#queue.isIdle) {
      throw new ActionWorkRuntimeError(
        "invalid-descriptor",
        "Cannot replace action-work store while jobs are active",
      );
    }
    this.#store = store;
  }

  registerDescriptor(descriptor: ActionWorkDescriptor): void {
    this.descriptors.register(descriptor);
  }

  async execute(
    actionId: string,
    input: unknown,
    actionContext: ActionWorkContext,
  ): Promise<ActionWorkOutcome> {
    const descriptor = this.descriptors.get(actionId);
    if (!descriptor) {
      const message = `No action-work descriptor registered for '${actionId}'`;
      throw new ActionWorkRuntimeError("descriptor-not-found", message);
    }
    // Comes before createJob, so that a refused call leaves no job behind.
    refuseUnfitWork(descriptor, actionContext);
    const work = { descriptor, input, actionContext };
    if (!keepsJobRecord(descriptor)) return { value: await runWithoutRecord(work) };

    const job = await this.#store.createJob(describeNewJob(descriptor, input, actionContext));
    // The caller waits for this run, so its signal is passed on and a failure reaches it as a
    // rejection.
    if (descriptor.executionMode !== "durable") return this.#run(work, job, actionContext.abortSignal);
    const queued = { ...work, actionContext: detach(actionContext) };
    // Entered before the job can begin: #runQueued deletes the entry at the end, and one set after
    // that would stay.
    this.#queued.set(job.jobId, actionId);
    // Not awaited; how the work ends is told by the job.
    this.#queue.add(() => this.#runQueued(queued, job));
    return describeOutcome(queuedValueOf(work, job), job);
  }

  /** The ids of the actions whose work in the background would not go on after the application's end. */
  listQueuedActions(): string[] {
    return [...this.#queued.values()];
  }

  /** Waits until nothing is queued and nothing of the queue is worked on. */
  drainQueue(): Promise<void> {
    return this.#queue.drain();
  }

  /**
   * Stops all work. The jobs stay as they are: like those of a process that was killed, they are found by the next start,
   * which says that they were interrupted.
   */
  async shutdown(): Promise<void> {
    // The flag goes up before the signals. Handlers that give up on the abort then find #change
    // closed; otherwise their jobs would be stored as canceled or failed.
    this.#isShutDown = true;
    for (const controller of this.#controllers.values()) controller.abort();
    await this.#queue.close();
  }

  async getJob(jobId: string, actionContext: ActionWorkContext): Promise<ActionWorkJob> {
    // The first check that fails decides the code: somebody else's job in another vault gives
    // vault-mismatch, not actor-mismatch.
    const job = await this.#store.getJob(jobId);
    if (!job) throw new ActionWorkRuntimeError("job-not-found", `Job '${jobId}' not found`);
    if (job.vaultId !== activeVaultOf(actionContext.ctx)) {
      throw new ActionWorkRuntimeError("vault-mismatch", `Job '${jobId}' does not belong to active vault`);
    }
    if (!isOpenTo(job, actionContext)) throw actorMismatch(jobId);
    return job;
  }

  async listJobs(filter: ActionWorkJobFilter, actionContext: ActionWorkContext): Promise<ActionWorkJob[]> {
    const vaultId = activeVaultOf(actionContext.ctx);
    if (filter.vaultId !== undefined && filter.vaultId !== vaultId) {
      const message = `Requested vault '${filter.vaultId}' does not match active vault`;
      throw new ActionWorkRuntimeError("vault-mismatch", message);
    }
    // The active vault is set after the spread, so a filter without a vault, or with an undefined
    // one, is still confined to it.
    const jobs = await this.#store.listJobs({ ...filter, vaultId });
    return jobs.filter((job) => job.vaultId === vaultId && isOpenTo(job, actionContext));
  }

  /** Running work is only asked to stop: its job is cancelled when it does. */
  async cancelJob(jobId: string, actionContext: ActionWorkContext): Promise<ActionWorkJob> {
    const job = await this.getJob(jobId, actionContext);
    const { actionId } = job;
    // Being allowed to see a job, which getJob has checked, is not enough to stop it.
    if (!mayCancel(job, actionContext)) throw actorMismatch(jobId);
    // A job whose action has no descriptor registered counts as not cancellable too.
    if (!this.descriptors.get(actionId)?.cancellable) {
      throw new ActionWorkRuntimeError("not-cancellable", `Action-work job '${jobId}' is not cancellable`);
    }
    // From now on listQueuedActions leaves it out, even while its handler is still winding down.
    this.#queued.delete(jobId);
    return this.#change(jobId, () => {
      // Looked up when the change has its turn, since the work may have begun after cancelJob was
      // called. For a job that has ended meanwhile this is not reached, and the job is returned as
      // it ended.
      const controller = this.#controllers.get(jobId);
      controller?.abort();
      return controller
        ? { status: "canceling", cancelRequested: true }
        : { ...canceled(), cancelRequested: true };
    });
  }

  async #runQueued(work: Work, job: ActionWorkJob): Promise<void> {
    try {
      // Runs without a caller's signal. Nobody awaits the queued call, so a failure is logged here
      // and goes no further.
      await this.#run(work, job);
    } catch (error) {
      const { jobId, actionId } = job;
      // Its message is kept with the job, and can quote what no log may have.
      const reason = error instanceof ActionWorkRuntimeError ? error.code : messageOf(error);
      this.#logger.warn("Queued action work failed", { jobId, actionId, error: reason });
    } finally {
      this.#queued.delete(job.jobId);
    }
  }

  /**
   * Takes a job through handler and sinks to its end. After each of the first two changes it looks
   * at the job that comes back, because a cancellation or shutdown may have come in between.
   */
  async #run(work: Work, { jobId }: ActionWorkJob, callerSignal?: AbortSignal): Promise<ActionWorkOutcome> {
    const { descriptor } = work;
    const controller = new AbortController();
    // Registered before the first change: a cancellation decided from here on finds the
    // controller, and one decided earlier has already ended the job.
    this.#controllers.set(jobId, controller);
    const signal = signalFor(descriptor, controller, callerSignal);
    // Reads the signal at the time of the call. The signal also tells of a waiting caller who has
    // given up, which no member of the job records.
    const isCanceled = ({ cancelRequested, status }: ActionWorkJob) =>
      signal.aborted || cancelRequested || status === "canceling";
    try {
      const job = await this.#change(jobId, (current) =>
        isCanceled(current) ? canceled() : { status: "running", startedAt: current.startedAt ?? Date.now() },
      );
      // A job cancelled while it was queued comes back unchanged and ends here, without its
      // handler being called.
      if (isTerminal(job) || this.#isShutDown) return describeOutcome(queuedValueOf(work, job), job);

      const reportProgress = this.#progressReporter(jobId);
      const value = await descriptor.handler({ ...requestOf(work, job), signal, reportProgress });
      // Deciding on undefined writes nothing and gives back the job as it is stored now.
      const handled = await this.#change(jobId, (current) => (isCanceled(current) ? canceled() : undefined));
      // The caller still gets the value of cancelled work, but no sink does.
      if (isTerminal(handled) || this.#isShutDown) return describeOutcome(value, handled);

      // The last look at a cancellation is behind us: one that arrives while the sinks store does
      // not keep the job from succeeding.
      await this.#persist(work, handled, value);
      // Replaces the handler's own count, so a job last reported at 2 of 9 ends at 1 of 1.
      const progress = { completed: 1, total: 1, message: "Completed" };
      const succeeded = { status: "succeeded", completedAt: Date.now(), result: value, progress } as const;
      return describeOutcome(value, await this.#change(jobId, () => succeeded));
    } catch (error) {
      const failure = toRuntimeError(error);
      // A handler that throws because it was told to stop ends its job as canceled, with the error
      // kept beside it.
      await this.#change(jobId, (current) => ({
        status: isCanceled(current) ? "canceled" : "failed",
        completedAt: Date.now(),
        error: { type: failure.code, message: failure.message },
      }));
      throw failure;
    } finally {
      this.#controllers.delete(jobId);
    }
  }

  async #persist(work: Work, job: ActionWorkJob, output: unknown): Promise<void> {
    // Each result is recorded before the next sink starts. If the second of three fails, the first
    // result stays and the third sink is not called.
    for (const sink of work.descriptor.resultSinks) {
      // Nothing to store: the value goes back with the outcome.
      if (sink.type === "return") continue;
      const kept = await persistInto(sink, { ...requestOf(work, job), output });
      await this.#store.appendResult({
        resultId: randomUUID(),
        jobId: job.jobId,
        sinkType: sink.type,
        status: "persisted",
        ref: kept?.ref,
        payload: kept?.payload,
      });
    }
  }

  // Handlers may report faster than a store writes: what has not been written yet is joined.
  #progressReporter(jobId: string): ActionWorkHandlerRequest["reportProgress"] {
    let unwritten: Partial<ActionWorkJob["progress"]> | undefined;
    return (progress) => {
      // Reports waiting for a turn share one write: { completed: 1, total: 9 } and then {
      // completed: 2 } are stored once, as 2 of 9.
      const isWriting = unwritten !== undefined;
      unwritten = { ...unwritten, ...progress };
      if (isWriting) return;
      this.#change(jobId, () => {
        const patch = { progress: unwritten };
        // Cleared in the same step in which the patch is taken, so that the next report asks for a
        // write of its own.
        unwritten = undefined;
        return patch;
      }).catch((error) =>
        this.#logger.warn("Progress of action work was not kept", { jobId, error: messageOf(error) }),
      );
    };
  }

  /** One change after the other, so that none is decided by what is past. A job that has ended stays as it is. */
  #change(
    jobId: string,
    decide: (job: ActionWorkJob) => ActionWorkJobPatch | undefined,
  ): Promise<ActionWorkJob> {
    // Waits for the change before it, whichever job that one was about.
    const change = this.#lastChange.then(async () => {
      const job = await this.#store.getJob(jobId);
      if (!job) throw new ActionWorkRuntimeError("job-not-found", `Job '${jobId}' not found`);
      const patch = isTerminal(job) || this.#isShutDown ? undefined : decide(job);
      return patch ? this.#store.updateJob(jobId, patch) : job;
    });
    // The chain goes on with a copy that swallows the failure, while the caller still sees it
    // through change.
    this.#lastChange = change.catch(() => {});
    return change;
  }
}

function refuseUnfitWork(descriptor: ActionWorkDescriptor, { executionId }: ActionWorkContext): void {
  const { actionId, executionMode, resultSinks } = descriptor;
  if (!RUNNABLE_MODES.includes(executionMode)) {
    const message = `Action-work execution mode '${executionMode}' is not supported yet`;
    throw new ActionWorkRuntimeError("unsupported-mode", message);
  }
  // Found here, before any work is done, rather than when the output is ready to be stored.
  const unfit = resultSinks.find(({ type, persist }) => type !== "return" && !persist);
  if (unfit) {
    const message = `Action-work '${actionId}' declares '${unfit.type}' sink without a persist handler`;
    throw new ActionWorkRuntimeError("invalid-descriptor", message);
  }
  if (requiresCorrelation(descriptor) && !executionId) {
    const message = `Action-work '${actionId}' requires ActionRegistry invocation correlation`;
    throw new ActionWorkRuntimeError("missing-invocation-correlation", message);
  }
}

async function runWithoutRecord(work: Work): Promise<unknown> {
  const { descriptor, actionContext } = work;
  // Nothing aborts this controller; it gives the handler a signal even when the caller has none.
  const signal = signalFor(descriptor, new AbortController(), actionContext.abortSignal);
  try {
    // Without the await, a rejected handler would leave this function before the catch could wrap
    // its error.
    return await descriptor.handler({ ...requestOf(work), signal, reportProgress: () => {} });
  } catch (error) {
    throw toRuntimeError(error);
  }
}

async function persistInto(
  sink: ActionWorkResultSink,
  output: ActionWorkOutput,
): Promise<KeptOutput | undefined> {
  try {
    // Awaited here, so that a rejected persist is caught and gets the code sink-failed.
    return await sink.persist?.(output);
  } catch (error) {
    throw new ActionWorkRuntimeError("sink-failed", messageOf(error), error);
  }
}

// What can't be cancelled is done to its end, whether anybody still waits for it or not.
function signalFor(
  { cancellable }: ActionWorkDescriptor,
  { signal }: AbortController,
  callerSignal?: AbortSignal,
): AbortSignal {
  // Work that can't be cancelled keeps the controller's own signal, through which shutdown still
  // reaches a recorded run.
  return (cancellable && combineSignals(signal, callerSignal)) || signal;
}

/** By the time of its turn, the invocation has ended, and its actor may be at work in another vault. */
function detach({ ctx, ...invocation }: ActionWorkContext): ActionWorkContext {
  // The undefined signal comes after the spread, to override the caller's.
  return { ...invocation, ctx: ctx.withEnvironment({}), abortSignal: undefined };
}

function requestOf({ descriptor, input, actionContext }: Work, job?: ActionWorkJob) {
  return { actionId: descriptor.actionId, input, actionContext, job };
}

/**
 * Also answers for a run that ended before its handler was called; undefined if the descriptor has
 * no queuedValue.
 */
function queuedValueOf(work: Work, job: ActionWorkJob): unknown {
  return work.descriptor.queuedValue?.(requestOf(work, job));
}

function describeOutcome(value: unknown, job: ActionWorkJob): ActionWorkOutcome {
  return { value, job, modelVisible: toModelVisibleJob(job) };
}

function canceled() {
  return { status: "canceled", completedAt: Date.now() } as const;
}

function activeVaultOf({ environment }: ActionWorkContext["ctx"]): string {
  // Throwing otherwise keeps listJobs from asking the store without a vault.
  if (environment.activeVaultId) return environment.activeVaultId;
  throw new ActionWorkRuntimeError("missing-vault", "Active vault required");
}

/** To who has asked for it. In the window, people also follow and stop what agents have begun in their vault. */
function isOpenTo({ actorId, actorType }: ActionWorkJob, { ctx, surface }: ActionWorkContext): boolean {
  if (actorId === ctx.actorId && actorType === ctx.type) return true;
  // The same user gets an agent's job on the surface in-app, but actor-mismatch for it on mcp.
  return actorType === "agent" && ctx.type === "user" && surface === "in-app";
}

/** AI programs outside come as the user, but stop nothing that the user has begun in the application. */
function mayCancel(job: ActionWorkJob, { ctx, surface }: ActionWorkContext): boolean {
  // For a user on mcp, a job begun on mcp can be stopped and one begun in-app can't. Other actors
  // pass, as isOpenTo has already judged them.
  return ctx.type !== "user" || surface !== "mcp" || job.surface === "mcp";
}

function actorMismatch(jobId: string): ActionWorkRuntimeError {
  const message = `Job '${jobId}' does not belong to invoking actor`;
  return new ActionWorkRuntimeError("actor-mismatch", message);
}

function toRuntimeError(error: unknown): ActionWorkRuntimeError {
  // Keeps the more exact code: a sink-failed from persistInto does not become handler-failed in
  // the catch of #run.
  if (error instanceof ActionWorkRuntimeError) return error;
  return new ActionWorkRuntimeError("handler-failed", messageOf(error), error);
}
