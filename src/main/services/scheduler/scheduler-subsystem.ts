/*
 * Holds scheduled tasks twice, as database rows and as in-memory jobs with an optional cron timer,
 * and starts runs when timers fire. Initialising loads the rows without timers; registering or
 * enabling a task starts one. A firing has to pass the gates in turn (vaults ready, not blocked,
 * maintenance idle, keys readable) before TaskExecutions runs the action and records the result,
 * while a manual run is refused only for a block. Enabling, disabling and rescheduling write the
 * row first and memory after, so a failed write leaves the job as it was. Events announce changes,
 * and IPC handlers expose the same methods to the user interface.
 */
import type { Cron } from "croner";
import { SchedulerEventType, SchedulerIpcChannel } from "../../../../shared/channels/scheduler.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { createSystemDatabaseAPI } from "../../database/create-system-database-api.ts";
import type { DatabaseAPI } from "../../database/database-api.ts";
import {
  deleteScheduledTask,
  getExecutionHistory,
  getScheduledTask,
  loadScheduledTasks,
  type ScheduledTaskRow,
  saveScheduledTask,
} from "../../database/storage/scheduled-task-storage.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import type { ScheduledTaskConfig } from "./scheduled-task-config.ts";
import { parseRecord, toExecutionRecord, toTaskConfig, toTaskRow } from "./scheduled-task-rows.ts";
import { createSchedulerActions } from "./scheduler-actions.ts";
import {
  type ScheduleUpdates,
  schedulerChannelConfig,
  type TaskExecutionRecord,
} from "./scheduler-channel-config.ts";
import { SCHEDULER_PERSISTABLE_EVENTS } from "./scheduler-persistable-events.ts";
import { type EndedRun, TaskExecutions } from "./task-executions.ts";
import { checkSchedule, nextRunOf, startTaskTimer } from "./task-timer.ts";
import { type KeyCheck, TasksAwaitingKeys } from "./tasks-awaiting-keys.ts";
import { toError } from "./to-error.ts";

/**
 * The in-memory side of one task. It can exist without a timer, which is how tasks come out of the
 * database.
 */
interface ScheduledJob {
  /** Shared with the timer's callback, which thereby sees every change. */
  readonly config: ScheduledTaskConfig;
  /**
   * Unset until the task is registered as enabled or is enabled later. A disabled task may still
   * have one, paused.
   */
  cronJob?: Cron;
}

const DEFAULT_HISTORY_LENGTH = 50;
const MS_PER_MINUTE = 60_000;

/** While tasks of these kinds run, maintenance waits. */
const BUSY_TASK_KINDS: readonly string[] = ["import", "export"];
/**
 * Only this kind is ever put off for a busy system; "system" tasks count as upkeep too, but run
 * regardless.
 */
const DEFERRABLE_TASK_KIND = "maintenance";
/** What the application does by itself. */
const UPKEEP_TASK_KINDS: readonly string[] = [DEFERRABLE_TASK_KIND, "system"];
/**
 * 24 × 60 × 60,000 = 86,400,000 milliseconds.
 */
const DAY_MS = 24 * 60 * MS_PER_MINUTE;

/**
 * Runs actions on cron schedules. Tasks outlive a restart, but fire only once the subsystem that owns them has
 * registered them again: it knows whether they still make sense.
 */
export class SchedulerSubsystem extends SubSystemBaseClass<typeof schedulerChannelConfig> {
  /**
   * Has to stay above the field that creates TaskExecutions, because fields are initialised in
   * order and that one reads the logger at once.
   */
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.scheduler");
  readonly #jobs = new Map<string, ScheduledJob>();
  readonly #executions = new TaskExecutions({
    logger: this.#logger,
    // Passed as a function because the database is opened only in initialize, long after this
    // field is set up.
    database: () => this.#database,
    publish: (eventName, payload) => this.publish(eventName, payload),
    onTaskIdle: (taskId) => this.#removeIfPending(taskId),
  });
  /**
   * The callback starts a task that waited, once its keys can be read. It checks the task's state
   * anew, since much may have changed during the wait.
   */
  readonly #awaitingKeys = new TasksAwaitingKeys((taskId) => this.#runUnlocked(taskId));
  /**
   * Ids whose new runs are refused or skipped. Kept in memory only, so a restart lifts every
   * block.
   */
  readonly #blockedTaskExecutions = new Set<string>();
  /**
   * Ids of tasks to be deleted as soon as their last run has ended; TaskExecutions reports that
   * through onTaskIdle.
   */
  readonly #pendingTaskRemovals = new Set<string>();
  readonly #maintenanceBusyChecks = new Set<{ readonly isBusy: () => boolean }>();
  readonly #whenVaultsReady: () => Promise<void>;
  readonly #end = new AbortController();
  /**
   * Milliseconds since the epoch. Starting at 0 makes the first upkeep run after each start clean
   * up, whenever the last cleaning was.
   */
  #upkeepForgottenAt = 0;
  #dbApi: DatabaseAPI | undefined;

  /** Schedules that fall due before the vaults are ready wait for them. */
  constructor(eventBus: CentralEventBus, whenVaultsReady = async () => {}) {
    super(eventBus, { subsystemName: "scheduler", channelConfig: schedulerChannelConfig });
    this.#whenVaultsReady = whenVaultsReady;
  }

  /**
   * The order matters: the database comes first because loading needs it, and tasks are loaded
   * before requests are answered, so that no caller sees an empty list by mistake.
   */
  override async initialize(): Promise<void> {
    this.#dbApi = createSystemDatabaseAPI();
    this.#logger.info("[SchedulerSubsystem] Initializing");
    await super.initialize();
    // Must be done before subsystems declare their tasks: declareTask looks for the stored
    // settings in memory and would otherwise write its defaults over them.
    await this.#loadPersistedTasks();
    this.#resolveDependencies();
    this.#answerRequests();
    this.offerActions(createSchedulerActions(this));
    this.#registerPersistableEvents();
    this.publish(SchedulerEventType.SERVICE_INITIALIZED, {
      taskCount: this.#jobs.size,
      timestamp: Date.now(),
    });
    this.#logger.info("[SchedulerSubsystem] Initialized", { registeredTasks: this.#jobs.size });
  }

  /** To be called before anything stops that runs may need: they are interrupted then, and haven't failed. */
  expectEnd(): void {
    this.#executions.expectEnd();
  }

  /**
   * Everything up to the base class's shutdown happens without an await, so no run can end or
   * timer fire between these steps.
   */
  override async shutdown(): Promise<void> {
    this.#logger.info("[SchedulerSubsystem] Shutting down");
    // Comes before the abort and the clearing, so that runs which fail because of them count as
    // interrupted and not as failed.
    this.expectEnd();
    this.#end.abort();
    this.#executions.clear();
    this.#awaitingKeys.clear();
    for (const [taskId, { cronJob }] of this.#jobs) {
      if (!cronJob) continue;
      cronJob.stop();
      this.#logger.debug("[SchedulerSubsystem] Stopped job", { taskId });
    }
    // A firing that still waits for the vaults finds its job gone afterwards and gives up.
    this.#jobs.clear();
    this.#blockedTaskExecutions.clear();
    // A run that ends after this point finds no removal pending, and so deletes nothing during
    // shutdown.
    this.#pendingTaskRemovals.clear();
    this.#maintenanceBusyChecks.clear();
    await super.shutdown();
  }

  /** Adds the task or replaces the one of the same id. A schedule that makes no sense changes nothing. */
  async registerTask(config: ScheduledTaskConfig): Promise<void> {
    // The config object itself is kept, not a copy: enabling, rescheduling and new input later
    // change the caller's object too.
    const { id, name, actionId, taskKind, cronExpression, enabled } = config;
    this.#logger.info("[SchedulerSubsystem] Registering task", {
      taskId: id,
      name,
      actionId,
      taskKind,
      cronExpression,
    });
    // Checked before the earlier timer is touched, so a bad schedule throws and leaves the old
    // task running. A disabled task may keep a bad schedule; enableTask checks it then.
    if (enabled) checkSchedule(config);
    const earlier = this.#jobs.get(id);
    if (earlier?.cronJob) {
      this.#logger.debug("[SchedulerSubsystem] Stopping existing cron job before re-registration", {
        taskId: id,
      });
      // Stopped before the row is written, as the old timer could otherwise fire during the write
      // with settings that are being replaced.
      earlier.cronJob.stop();
      earlier.cronJob = undefined;
    }
    const now = Date.now();
    await saveScheduledTask(this.#database, toTaskRow(config, now));
    // A new job takes the place of the old one. A firing of the earlier config that is still
    // waiting notices that the config is no longer the registered one and ends.
    const job: ScheduledJob = { config };
    this.#jobs.set(id, job);
    if (enabled) this.#startTimer(job);
    this.publish(SchedulerEventType.TASK_REGISTERED, { taskId: id, name, cronExpression, timestamp: now });
  }

  /**
   * Registers a task that belongs to a subsystem, which does so at each start. When it runs, what it is called and whether
   * it does are only defaults: what is stored of an earlier start, or was changed since, stays.
   */
  async declareTask(defaults: ScheduledTaskConfig): Promise<void> {
    // Example: the defaults say "0 3 * * *" and enabled, but the user has chosen "0 5 * * *" and
    // disabled the task. It is registered for five o'clock and disabled, while action, kind and
    // input come from the defaults. The four values are taken together, so a stored task without a
    // timezone stays without one.
    const { name, cronExpression, timezone, enabled } = this.getTask(defaults.id) ?? defaults;
    await this.registerTask({ ...defaults, name, cronExpression, timezone, enabled });
  }

  /** Registers work that can wait: it is put off while the system is busy. */
  async registerMaintenanceTask(config: Omit<ScheduledTaskConfig, "taskKind">): Promise<void> {
    await this.registerTask({ ...config, taskKind: DEFERRABLE_TASK_KIND });
  }

  /** Returns what removes the check again. */
  registerMaintenanceBusyCheck(isBusy: () => boolean): () => void {
    // The wrapper gives each registration its own identity. If the same function is registered
    // twice, removing one leaves the other in force.
    const check = { isBusy };
    this.#maintenanceBusyChecks.add(check);
    return () => this.#maintenanceBusyChecks.delete(check);
  }

  /** The ids of the tasks that are due, and wait until the user's keys can be read. */
  listTasksAwaitingKeys(): string[] {
    // Disabling or removing a task here doesn't take it off the waiting list, so such ids are
    // filtered out when the list is read.
    return this.#awaitingKeys.taskIds.filter((taskId) => this.getTask(taskId)?.enabled);
  }

  /** From now on a task that is due waits, neither run nor failed, until the keys that it needs can be read. */
  setKeyCheck(check: KeyCheck): void {
    this.#awaitingKeys.check = check;
  }

  /**
   * True only if no import or export task is running and no registered check reports work. Running
   * maintenance tasks don't count, so they don't hold each other up.
   */
  isMaintenanceIdle(): boolean {
    const isWorking = ({ config }: ScheduledJob) =>
      BUSY_TASK_KINDS.includes(config.taskKind) && this.isTaskExecuting(config.id);
    if ([...this.#jobs.values()].some(isWorking)) return false;
    try {
      return ![...this.#maintenanceBusyChecks].some(({ isBusy }) => isBusy());
    } catch (error) {
      this.#logger.warn("[SchedulerSubsystem] Maintenance busy-check threw — treating system as busy", {
        error: toError(error).message,
      });
      // A check that fails can't vouch for idleness, so maintenance is put off rather than run
      // into possible work.
      return false;
    }
  }

  async enableTask(taskId: string): Promise<void> {
    const job = this.#jobOf(taskId);
    // Registering and rescheduling skip this check for disabled tasks, so a bad expression may
    // first come to light here, before anything is stored.
    checkSchedule(job.config);
    await this.#updateRow(taskId, { enabled: true });
    job.config.enabled = true;
    // A timer paused by disableTask goes on. There is none if the task was loaded from the
    // database, registered as disabled or rescheduled while disabled; then one is built from the
    // current config.
    if (job.cronJob) job.cronJob.resume();
    else this.#startTimer(job);
    this.publish(SchedulerEventType.TASK_ENABLED, { taskId, timestamp: Date.now() });
  }

  async disableTask(taskId: string): Promise<void> {
    const job = this.#jobOf(taskId);
    await this.#updateRow(taskId, { enabled: false });
    job.config.enabled = false;
    // Paused and not stopped, since a stopped croner job can't be resumed. A run already under way
    // goes on to its end.
    job.cronJob?.pause();
    this.publish(SchedulerEventType.TASK_DISABLED, { taskId, timestamp: Date.now() });
  }

  /** Removes the task; one that is being worked on only when that has ended. */
  async unregisterTask(taskId: string): Promise<void> {
    // Deleting at once would take the row away while a run still has its result to record.
    if (this.isTaskExecuting(taskId)) await this.#removeAfterExecution(taskId);
    else await this.#remove(taskId);
  }

  /** Runs the task at once, whatever its schedule and the gate say. Gives the execution's id at its end. */
  async triggerTaskNow(taskId: string): Promise<string> {
    return (await this.runTaskNow(taskId)).executionId;
  }

  /** The same for whoever has to know how the run has ended. */
  async runTaskNow(taskId: string): Promise<EndedRun> {
    const { config } = this.#jobOf(taskId);
    this.#refuseBlocked(taskId);
    // What was unlocked for this run has started the one that waited.
    const awaited = this.#awaitingKeys.runOf(taskId);
    // A waiting run that was released is awaited and its result returned, so the task doesn't run
    // twice. If there was none, or it gave undefined because the task was disabled or blocked
    // meanwhile, a manual run starts.
    return (awaited && (await awaited)) ?? this.#executions.executeTask(config, "manual");
  }

  /** Runs the task as its schedule would. Gives an empty text when it was put off. */
  async triggerScheduledRun(taskId: string): Promise<string> {
    const { config } = this.#jobOf(taskId);
    this.#refuseBlocked(taskId);
    // Deferral is tested first, so a maintenance task put off for a busy system isn't also entered
    // among those that wait for keys.
    if (this.#isDeferred(config) || (await this.#awaitsKeys(config))) return "";
    return (await this.#executions.executeTask(config, "cron")).executionId;
  }

  /** Gives the next run; none while the task is disabled. A schedule that makes no sense changes nothing. */
  async updateSchedule(taskId: string, updates: ScheduleUpdates): Promise<Date | undefined> {
    this.#logger.info("[SchedulerSubsystem] Updating schedule", { taskId, updates });
    const job = this.#jobOf(taskId);
    const stored = await this.#rowOf(taskId);
    // Fields left out of the update keep their stored values. The database holds null for a
    // missing timezone, which becomes undefined here to match the config.
    const cronExpression = updates.cronExpression ?? stored.cron_expression;
    const timezone = updates.timezone ?? stored.timezone ?? undefined;
    const name = updates.name ?? stored.name;
    // Has to precede the write, so that a refused schedule leaves row, config and timer alone.
    if (job.config.enabled) checkSchedule({ cronExpression, timezone });

    await this.#updateRow(taskId, { cron_expression: cronExpression, timezone: timezone ?? null, name });
    // Changed in place because the timer's callback holds this very object and compares it with
    // the registered one; a new object would make its firings look outdated.
    Object.assign(job.config, { cronExpression, timezone, name });
    // A change of name alone keeps the timer. With a stored timezone of null and none in the
    // update, both sides are undefined and count as equal.
    const isRescheduled =
      cronExpression !== stored.cron_expression || timezone !== (stored.timezone ?? undefined);
    if (isRescheduled && job.cronJob) {
      this.#logger.debug("[SchedulerSubsystem] Recreating cron job due to expression change", {
        taskId,
        oldExpression: stored.cron_expression,
        newExpression: cronExpression,
      });
      job.cronJob.stop();
      // Cleared for a disabled task too, so that enableTask builds a timer with the new schedule
      // and doesn't resume the old one.
      job.cronJob = undefined;
      if (job.config.enabled) this.#startTimer(job);
    }
    // Worked out from the config and not from the timer, so an enabled task gets a date even if
    // its owner has not registered it yet and nothing will fire so far.
    const nextRun = job.config.enabled ? nextRunOf(job.config) : undefined;
    this.#logger.info("[SchedulerSubsystem] Schedule updated", { taskId, nextRun: nextRun?.toISOString() });
    return nextRun;
  }

  async updateActionInput(taskId: string, input: Record<string, unknown>): Promise<void> {
    // Logs the names of the fields only, which keeps the values of the input out of the log.
    this.#logger.debug("[SchedulerSubsystem] Updating task action input", {
      taskId,
      fields: Object.keys(input),
    });
    await this.#updateRow(taskId, { action_input: JSON.stringify(input) });
    // The row is what must exist; a job in memory is updated if there is one. The next run reads
    // the new input from the shared config.
    const job = this.#jobs.get(taskId);
    if (job) job.config.actionInput = input;
    this.#logger.debug("[SchedulerSubsystem] Task action input updated", { taskId });
  }

  /**
   * Gives the live config, not a copy: whoever changes it changes the task, without the row
   * following.
   */
  getTask(taskId: string): ScheduledTaskConfig | undefined {
    return this.#jobs.get(taskId)?.config;
  }

  getAllTasks(): ScheduledTaskConfig[] {
    return [...this.#jobs.values()].map(({ config }) => config);
  }

  getTasksByKind(kind: string): ScheduledTaskConfig[] {
    return this.getAllTasks().filter(({ taskKind }) => taskKind === kind);
  }

  /** The latest runs that have ended, newest first. */
  async getTaskHistory(taskId: string, limit = DEFAULT_HISTORY_LENGTH): Promise<TaskExecutionRecord[]> {
    // Open records already say that their run was interrupted, which would mislead while it still
    // goes on. The query leaves them out, since filtering the rows afterwards could return fewer
    // than the limit.
    const without = this.#executions.openRecords;
    const rows = await getExecutionHistory(this.#database, { taskId, limit, offset: 0, without });
    return rows.map(toExecutionRecord);
  }

  isTaskExecuting(taskId: string): boolean {
    return this.#executions.isExecuting(taskId);
  }

  /** Keeps new runs from starting, for instance while what the task works on is being deleted. */
  blockTaskExecution(taskId: string): void {
    // Runs already under way are not stopped, so a caller that needs quiet also has to check
    // isTaskExecuting. Firings skipped meanwhile are not made up for.
    this.#blockedTaskExecutions.add(taskId);
  }

  unblockTaskExecution(taskId: string): void {
    this.#blockedTaskExecutions.delete(taskId);
  }

  get #database(): DatabaseAPI {
    if (!this.#dbApi) throw new Error("The scheduler has not been initialized");
    return this.#dbApi;
  }

  /**
   * A failure is logged and not thrown, so the scheduler still starts, with the tasks that were
   * loaded before it.
   */
  async #loadPersistedTasks(): Promise<void> {
    try {
      const rows = await loadScheduledTasks(this.#database);
      if (rows.length === 0) {
        this.#logger.debug("[SchedulerSubsystem] No persisted tasks to load");
        return;
      }
      this.#logger.info("[SchedulerSubsystem] Loading persisted tasks", { count: rows.length });
      for (const row of rows) this.#loadPersistedTask(row);
      this.#logger.info("[SchedulerSubsystem] Persisted tasks loaded", { count: this.#jobs.size });
    } catch (error) {
      const { message } = toError(error);
      this.#logger.error("[SchedulerSubsystem] Failed to load persisted tasks", { error: message });
    }
  }

  #loadPersistedTask(row: ScheduledTaskRow): void {
    // An input that can't be parsed doesn't lose the task: it is loaded with an empty input, and
    // the row stays as it is for now.
    const actionInput = parseRecord(row.action_input);
    if (!actionInput) {
      this.#logger.warn("[SchedulerSubsystem] Failed to parse task action_input", { taskId: row.id });
    }
    const config = toTaskConfig(row, actionInput ?? {});
    // Deliberately without a timer: the task is listed and can be run by hand, but its schedule
    // rests until it is registered or enabled.
    this.#jobs.set(config.id, { config });
    const { id: taskId, name, actionId, taskKind, enabled } = config;
    this.#logger.debug("[SchedulerSubsystem] Loaded persisted task", {
      taskId,
      name,
      actionId,
      taskKind,
      enabled,
    });
  }

  /**
   * Each dependency is optional here. Without a binding the runner's field stays unset, which
   * shows only when a task runs.
   */
  #resolveDependencies(): void {
    const container = DIContainer.getInstance();
    try {
      if (container.hasBinding(ServiceTokens.ActionRegistry)) {
        this.#executions.runner.actionRegistry = container.resolve(ServiceTokens.ActionRegistry);
      }
      if (container.hasBinding(ServiceTokens.ContextInfra)) {
        this.#executions.runner.appExecutionContext = container.resolve(
          ServiceTokens.ContextInfra,
        ).appContext;
      }
    } catch (error) {
      const { message } = toError(error);
      this.#logger.warn("[SchedulerSubsystem] Could not resolve dependencies from DI", { error: message });
    }
  }

  #answerRequests(): void {
    this.onIpcEvent(SchedulerIpcChannel.GET_ALL_TASKS, () => ({
      tasks: this.getAllTasks(),
      awaitingKeys: this.listTasksAwaitingKeys(),
    }));
    this.onIpcEvent(SchedulerIpcChannel.GET_TASK, ({ taskId }) => ({ task: this.getTask(taskId) }));
    this.onIpcEvent(SchedulerIpcChannel.GET_TASK_HISTORY, async ({ taskId, limit }) => ({
      history: await this.getTaskHistory(taskId, limit),
    }));
    this.onIpcEvent(SchedulerIpcChannel.ENABLE_TASK, async ({ taskId }) => {
      await this.enableTask(taskId);
      return { success: true };
    });
    this.onIpcEvent(SchedulerIpcChannel.DISABLE_TASK, async ({ taskId }) => {
      await this.disableTask(taskId);
      return { success: true };
    });
    this.onIpcEvent(SchedulerIpcChannel.TRIGGER_TASK_NOW, async ({ taskId }) => ({
      success: true,
      executionId: await this.triggerTaskNow(taskId),
    }));
    this.onIpcEvent(SchedulerIpcChannel.UNREGISTER_TASK, async ({ taskId }) => {
      await this.unregisterTask(taskId);
      return { success: true };
    });
    this.onIpcEvent(SchedulerIpcChannel.UPDATE_SCHEDULE, async ({ taskId, ...updates }) => {
      const nextRun = await this.updateSchedule(taskId, updates);
      // The key nextRunTime is left out altogether when there is no next run. The date travels as
      // ISO text.
      return { success: true, ...(nextRun && { nextRunTime: nextRun.toISOString() }) };
    });
  }

  #registerPersistableEvents(): void {
    const container = DIContainer.getInstance();
    if (!container.hasBinding(ServiceTokens.PersistableEventRegistry)) return;
    try {
      const registry = container.resolve(ServiceTokens.PersistableEventRegistry);
      registry.register(SCHEDULER_PERSISTABLE_EVENTS, "scheduler-subsystem");
    } catch (error) {
      const { message } = toError(error);
      this.#logger.warn("[SchedulerSubsystem] Failed to register persistable events", { error: message });
    }
  }

  /**
   * Callers must have stopped any earlier timer of the job: the field is overwritten, and a timer
   * no longer referenced would keep firing.
   */
  #startTimer(job: ScheduledJob): void {
    const { config } = job;
    const { id: taskId, name, cronExpression, enabled } = config;
    job.cronJob = startTaskTimer(
      config,
      () => this.#handleFiring(config),
      (error) => this.#logger.error("[SchedulerSubsystem] A scheduled run left no record", { taskId, error }),
    );
    const nextRun = job.cronJob.nextRun();
    // Stays null when the schedule has no further run. A run 90 seconds ahead gives 1.5, rounded
    // to 2; one 20 seconds ahead gives 0, which the comparison with null below still prints as "0
    // minutes".
    const minutes = nextRun && Math.round((nextRun.getTime() - Date.now()) / MS_PER_MINUTE);
    this.#logger.info("[SchedulerSubsystem] Cron job created and scheduled", {
      taskId,
      name,
      cronExpression,
      enabled,
      nextRunAt: nextRun?.toISOString() ?? "unknown",
      nextRunIn: minutes === null ? "unknown" : `${minutes} minutes`,
    });
  }

  /**
   * Each wait in here may outlast a change to the task, which is why its state is tested again
   * after every one of them.
   */
  async #handleFiring(config: ScheduledTaskConfig): Promise<void> {
    const { id: taskId, cronExpression } = config;
    await this.#whenVaultsReady();
    // Compares identity, not content: it fails if the task was removed or if another config was
    // registered under the same id, whose own timer is then in charge.
    if (this.#jobs.get(taskId)?.config !== config || !config.enabled) return;
    if (this.#blockedTaskExecutions.has(taskId)) {
      this.#logger.info("[SchedulerSubsystem] Skipping blocked cron execution", { taskId });
      return;
    }
    // A deferred firing is dropped and the task has its next chance at its next scheduled time.
    // One that lacks keys is remembered and started once they can be read.
    if (this.#isDeferred(config) || (await this.#awaitsKeys(config))) return;
    // It may have been paused meanwhile.
    if (!config.enabled) return;
    const firedAt = new Date().toISOString();
    this.#logger.info("[SchedulerSubsystem] Cron job firing", { taskId, cronExpression, firedAt });
    await this.#executions.executeTask(config, "cron");
    if (UPKEEP_TASK_KINDS.includes(config.taskKind)) await this.#forgetOldUpkeep();
  }

  /** Once a day. What can't be deleted now is found then. */
  async #forgetOldUpkeep(): Promise<void> {
    if (Date.now() < this.#upkeepForgottenAt + DAY_MS) return;
    // Set before the work begins, so that a second upkeep task ending meanwhile doesn't start it
    // again. A failed attempt counts as well, and the next follows a day later at the earliest.
    this.#upkeepForgottenAt = Date.now();
    const upkeep = this.getAllTasks().filter(({ taskKind }) => UPKEEP_TASK_KINDS.includes(taskKind));
    const taskIds = upkeep.map(({ id }) => id);
    try {
      const { forgetOldUpkeep } = await import("./forget-old-upkeep.ts");
      // The signal is aborted at shutdown, which tells a long deletion that the application is
      // ending.
      await forgetOldUpkeep(this.#database.infra.connectionManager, taskIds, this.#end.signal);
    } catch (error) {
      const { message } = toError(error);
      this.#logger.warn("[SchedulerSubsystem] Old records of upkeep stay for now", { error: message });
    }
  }

  #isDeferred({ taskKind }: ScheduledTaskConfig): boolean {
    return taskKind === DEFERRABLE_TASK_KIND && !this.isMaintenanceIdle();
  }

  async #awaitsKeys(config: ScheduledTaskConfig): Promise<boolean> {
    const { id: taskId } = config;
    // The event goes out only if the task really has to wait; otherwise the caller carries on with
    // the run.
    if (!(await this.#awaitingKeys.add(config))) return false;
    this.#logger.info("[SchedulerSubsystem] Task waits until its keys are unlocked", { taskId });
    this.publish(SchedulerEventType.TASK_AWAITS_KEYS, { taskId, timestamp: Date.now() });
    return true;
  }

  async #runUnlocked(taskId: string): Promise<EndedRun | undefined> {
    // Looked up by id and not remembered from the time of waiting, so that changes made since then
    // apply.
    const config = this.getTask(taskId);
    // Whoever has started it by hand meanwhile has had the keys unlocked for that.
    if (!config?.enabled || this.#blockedTaskExecutions.has(taskId) || this.isTaskExecuting(taskId)) {
      return undefined;
    }
    // A failed action is returned as a result and doesn't throw. What is caught here is trouble
    // around it, such as a record that couldn't be written.
    try {
      return await this.#executions.executeTask(config, "cron");
    } catch (error) {
      this.#logger.error("[SchedulerSubsystem] A scheduled run left no record", { taskId, error });
      return undefined;
    }
  }

  /**
   * Called whenever the last run of a task ends, and awaited in the finally block of executeTask.
   * An error thrown from here would replace the run's result, so it is logged instead.
   */
  async #removeIfPending(taskId: string): Promise<void> {
    if (!this.#pendingTaskRemovals.has(taskId)) return;
    try {
      await this.#remove(taskId);
    } catch (error) {
      this.#logger.error("[SchedulerSubsystem] Deferred task removal failed", { taskId, error });
    }
  }

  async #remove(taskId: string): Promise<void> {
    const job = this.#jobs.get(taskId);
    // Only paused at first, so that nothing fires during the deletion and the timer can still be
    // brought back if that fails.
    job?.cronJob?.pause();
    try {
      await deleteScheduledTask(this.#database, taskId);
    } catch (error) {
      // After a deferred removal the config is already disabled, so a failed deletion leaves that
      // task paused.
      if (job?.config.enabled) job.cronJob?.resume();
      throw error;
    }
    job?.cronJob?.stop();
    this.#jobs.delete(taskId);
    // Both marks go with the task, or a later one with the same id would start out blocked or be
    // deleted after its first run.
    this.#blockedTaskExecutions.delete(taskId);
    this.#pendingTaskRemovals.delete(taskId);
    this.publish(SchedulerEventType.TASK_UNREGISTERED, { taskId, timestamp: Date.now() });
  }

  async #removeAfterExecution(taskId: string): Promise<void> {
    const job = this.#jobs.get(taskId);
    // Disabled in memory at once, so firings that are still waiting give up and no scheduled run
    // prolongs the wait.
    if (job) job.config.enabled = false;
    job?.cronJob?.pause();
    try {
      // Stored as well, so the task comes back disabled if the application ends before the
      // removal. Failing to store it doesn't prevent the removal itself.
      await this.#updateRow(taskId, { enabled: false });
    } catch (error) {
      this.#logger.warn("[SchedulerSubsystem] Failed to persist disabled state before deferred removal", {
        taskId,
        error: toError(error).message,
      });
    }
    // Noted only after the row is written. Otherwise a run ending in between could delete the row,
    // and the save that follows would put it back.
    this.#pendingTaskRemovals.add(taskId);
    this.#logger.info("[SchedulerSubsystem] Deferred task removal until execution completes", { taskId });
    // It may have ended while its row was written.
    if (!this.isTaskExecuting(taskId)) await this.#remove(taskId);
  }

  #jobOf(taskId: string): ScheduledJob {
    const job = this.#jobs.get(taskId);
    if (!job) throw new Error(`Task ${taskId} not found`);
    return job;
  }

  /**
   * For callers who asked for a run and must learn that there is none; timer firings test the same
   * set, but skip quietly.
   */
  #refuseBlocked(taskId: string): void {
    if (!this.#blockedTaskExecutions.has(taskId)) return;
    throw new Error(`Task ${taskId} is unavailable during deletion cleanup`);
  }

  async #rowOf(taskId: string): Promise<ScheduledTaskRow> {
    const row = await getScheduledTask(this.#database, taskId);
    if (!row) throw new Error(`Task ${taskId} not found in database`);
    return row;
  }

  /**
   * Reads the row and saves it whole, so columns not named in the changes keep their stored
   * values. If there is no row it throws before saving, so an update can't create a task.
   */
  async #updateRow(taskId: string, changes: Partial<ScheduledTaskRow>): Promise<void> {
    const row = await this.#rowOf(taskId);
    await saveScheduledTask(this.#database, { ...row, ...changes, updated_at: Date.now() });
  }
}
