/*
 * Keeps recurring exports as tasks of a scheduler shared with others, and tells its own apart by
 * the prefix of their id. What is exported, from which vault and how the last run went is stored
 * in the task's action input, and changes are merged into it there. Creating, changing, deleting
 * and triggering answer with success or a message, while the methods a run relies on throw. A run
 * needs its vault first and then its entries, and both steps may write what they learned back into
 * the task.
 */
import { randomUUID } from "node:crypto";
import type { ExportOutcome } from "../../../../../shared/exports/export-requests.ts";
import type {
  CreatedExportSchedule,
  CreateExportScheduleRequest,
  ExportScheduleList,
  ExportScheduleSummary,
  OfExportSchedule,
  UpdatedExportSchedule,
  UpdateExportScheduleRequest,
} from "../../../../../shared/exports/export-schedules.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { UserVault } from "../../../database/vault/open-user-vault.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { LOCAL_TIMEZONE, type ScheduledTaskConfig } from "../../scheduler/scheduled-task-config.ts";
import type { SchedulerSubsystem } from "../../scheduler/scheduler-subsystem.ts";
import { nextRunOf } from "../../scheduler/task-timer.ts";
import {
  type ExportScheduleActionInput,
  ExportScheduleActionInputSchema,
  type LastExecution,
} from "./export-schedule-input.ts";
import { tellShortfall } from "./find-shortfall.ts";
import type { FoundEntries } from "./lasting-entries.ts";

/**
 * Stored with each task as its actionId. Re-registration hands tasks over as they are, so a new
 * value here would not reach schedules that exist already.
 */
export const SCHEDULED_EXPORT_ACTION = "export.scheduledExport";

/**
 * The only mark by which a task counts as an export schedule. With another prefix, existing
 * schedules would no longer be listed, changed or re-registered.
 */
const ID_PREFIX = "export-schedule-";

type Scheduler = Pick<
  SchedulerSubsystem,
  | "registerTask"
  | "updateSchedule"
  | "enableTask"
  | "disableTask"
  | "getTask"
  | "getAllTasks"
  | "updateActionInput"
  | "unregisterTask"
  | "triggerTaskNow"
  | "runTaskNow"
>;

interface ExportSchedulesParts {
  /**
   * Asked again on each use and may give nothing. Listing, re-registering and settling then do
   * nothing, the other methods fail.
   */
  readonly findScheduler: () => Scheduler | undefined;
  /** The open vault first. */
  readonly listVaultIds: () => Promise<readonly string[]>;
  readonly openVault: (vaultId: string) => Promise<Pick<UserVault, "connect">>;
  readonly logger: NamedLogger;
}

/** Exports that are made again and again. Each is a task of the scheduler. */
export class ExportSchedules {
  readonly #parts: ExportSchedulesParts;

  constructor(parts: ExportSchedulesParts) {
    this.#parts = parts;
  }

  /**
   * The entries are named in the vault before the task is registered, so a failure up to there
   * leaves no task behind. The failure answer has an empty scheduleId.
   */
  async create(request: CreateExportScheduleRequest, vaultId: string): Promise<CreatedExportSchedule> {
    const { name, cronExpression, timezone, enabled, mergeConfig } = request;
    const scheduleId = `${ID_PREFIX}${randomUUID()}`;
    try {
      const { nameEntries } = await loadEntries();
      const vault = (await this.#parts.openVault(vaultId)).connect();
      // missingCount is split off because the rest is spread into the stored action input.
      const { missingCount, ...lasting } = nameEntries(vault, request);
      // Stricter than a later run: with 5 entries chosen and 4 found, missingCount is 1 and
      // nothing is scheduled. A run would export the 4 and report 1 missing.
      if (missingCount > 0) throw new Error("Not all of the chosen entries are in this source");
      await this.#scheduler.registerTask({
        id: scheduleId,
        name,
        cronExpression,
        timezone,
        enabled,
        actionId: SCHEDULED_EXPORT_ACTION,
        taskKind: "export",
        actionInput: { version: 1, createdAt: Date.now(), vaultId, ...lasting, mergeConfig },
      });
    } catch (error) {
      const message = `Failed to create schedule: ${messageOf(error)}`;
      return { success: false, scheduleId: "", message };
    }
    const message = "Export schedule created successfully";
    return { success: true, scheduleId, message, ...nextRun({ cronExpression, timezone }) };
  }

  update({ scheduleId, updates }: UpdateExportScheduleRequest): Promise<UpdatedExportSchedule> {
    const { name, cronExpression, timezone, enabled, exportConfig } = updates;
    return this.#attempt(scheduleId, "Failed to update schedule", async (scheduler) => {
      // An empty string counts as not given, so these three can be replaced but not cleared.
      if (cronExpression || timezone || name) {
        const schedule = {
          ...(cronExpression && { cronExpression }),
          ...(timezone && { timezone }),
          ...(name && { name }),
        };
        await scheduler.updateSchedule(scheduleId, schedule);
      }
      // Compared with true and false because undefined means that the state stays as it is.
      if (enabled === true) await scheduler.enableTask(scheduleId);
      if (enabled === false) await scheduler.disableTask(scheduleId);
      // The presence of the key matters, not its value: mergeConfig given as null or undefined
      // removes the stored one, a missing key keeps it.
      if (exportConfig || "mergeConfig" in updates) {
        // Has to be worked out before the input is changed below, as it compares with the
        // datastore still stored. An input that can't be read gives undefined there and so counts
        // as another datastore.
        const isOfOther = exportConfig && exportConfig.datastoreId !== exportedBy(this.#taskOf(scheduleId));
        // The keys set to undefined are needed: the changes are spread over the old input, and a
        // key left out would keep its old value. Old entryUids would otherwise be exported with
        // the new config. Without a vaultId, findVault searches the vaults again.
        const changes = {
          ...(exportConfig && { exportConfig, entryUids: undefined }),
          // What it exports from now on may be in another vault.
          ...(isOfOther && { vaultId: undefined }),
          ...("mergeConfig" in updates && { mergeConfig: updates.mergeConfig ?? undefined }),
        };
        await this.#changeInput(scheduleId, changes);
      }
      // Read again after the update, so that the next run is reckoned with the stored time zone
      // even if only the cron expression was changed.
      const task = cronExpression ? scheduler.getTask(scheduleId) : undefined;
      return { message: "Export schedule updated successfully", ...(task && nextRun(task)) };
    });
  }

  list(): ExportScheduleList {
    try {
      const tasks = this.#parts.findScheduler()?.getAllTasks() ?? [];
      // A schedule that can't be read is summarized as undefined, which becomes an empty list here
      // and drops out without hiding the others.
      return { schedules: tasks.filter(isExportSchedule).flatMap((task) => this.#summarize(task) ?? []) };
    } catch (error) {
      this.#parts.logger.error("listExportSchedules failed", { error });
      return { schedules: [] };
    }
  }

  delete({ scheduleId }: OfExportSchedule): Promise<ExportOutcome> {
    return this.#attempt(scheduleId, "Failed to delete schedule", async (scheduler) => {
      await scheduler.unregisterTask(scheduleId);
      return { message: "Export schedule deleted successfully" };
    });
  }

  /** Answers when the run has ended, however it ended. */
  trigger({ scheduleId }: OfExportSchedule): Promise<ExportOutcome> {
    return this.#attempt(scheduleId, "Failed to trigger export", async (scheduler) => {
      await scheduler.triggerTaskNow(scheduleId);
      return { message: "Export triggered successfully" };
    });
  }

  /** The same for whoever has to know how the run has ended. It fails as the run does. */
  async run({ scheduleId }: OfExportSchedule): Promise<string> {
    // Looked up first so that only export schedules can be run here; the id of any other task
    // fails as not found.
    const { id } = this.#taskOf(scheduleId);
    const { error, shortfall } = await this.#scheduler.runTaskNow(id);
    if (error !== undefined) throw new Error(error);
    return tellShortfall(shortfall);
  }

  /** The scheduler loads its tasks without starting them: only exports know whether theirs still make sense. */
  async reregisterScheduledTaskHandlers(): Promise<void> {
    const { findScheduler, logger } = this.#parts;
    const scheduler = findScheduler();
    if (!scheduler) {
      logger.info("SchedulerSubsystem not available, skipping re-registration");
      return;
    }
    const tasks = scheduler.getAllTasks().filter(isExportSchedule);
    for (const task of tasks) {
      // Caught for each task, so that one that can't be registered doesn't keep the rest from it.
      try {
        await scheduler.registerTask(task);
      } catch (error) {
        logger.error("Error re-registering scheduled task handlers", { taskId: task.id, error });
      }
    }
    logger.info("Re-registered scheduled task handlers", { count: tasks.length });
  }

  /**
   * Ends the schedules of which nothing is left to export: versions before did not. Those that don't name their vault get
   * to know it. To be called once the vaults can be read.
   */
  async settleInVaults(): Promise<void> {
    const { findScheduler, logger } = this.#parts;
    const tasks = findScheduler()?.getAllTasks().filter(isExportSchedule) ?? [];
    for (const { id: taskId } of tasks) {
      // Called for what it does on the way: it stores the vault it found or ends the schedule. An
      // ended schedule rejects as well and is logged here, and the loop goes on.
      await this.findVault(taskId).catch((error: unknown) =>
        logger.warn("The vault of an export schedule was not found", { taskId, error: messageOf(error) }),
      );
    }
  }

  /** The vault from which it exports. Where that is gone, or what is exported, the schedule ends. */
  async findVault(scheduleId: string): Promise<string> {
    // An input that can't be read throws here, before anything could end the schedule.
    const { vaultId, exportConfig } = ExportScheduleActionInputSchema.parse(
      this.#taskOf(scheduleId).actionInput,
    );
    const { datastoreId, datastoreName } = exportConfig;
    // Most people have no regular exports.
    const { findExportedVault } = await import("./find-exported-vault.ts");
    // A stored vault is the only one asked. Otherwise all listed vaults are searched in their
    // order, and the first that surely has the datastore wins.
    const vaultIds = vaultId === undefined ? await this.#parts.listVaultIds() : [vaultId];
    const found = await findExportedVault(datastoreId, vaultIds);
    if (found.vaultId !== undefined) {
      // Stored so that the next call asks this vault alone.
      if (vaultId === undefined) await this.#changeInput(scheduleId, { vaultId: found.vaultId });
      return found.vaultId;
    }
    // Doubt never ends a schedule. With a stored vault the run goes on with it; without one this
    // call fails, but the task stays for a later try.
    if (found.canBeElsewhere) {
      if (vaultId !== undefined) return vaultId;
      throw new Error(`“${datastoreName}” is in none of the vaults that can be read now.`);
    }
    // Reached only when no vault asked had the datastore or left it in doubt.
    await this.#scheduler.unregisterTask(scheduleId);
    throw new Error(`Datastore not found: ${datastoreId}`);
  }

  /** What was chosen, as the vault numbers it now. What is gone is missing, and the rest goes out. */
  async findEntries(scheduleId: string, vaultId: string): Promise<FoundEntries> {
    const { findEntries, nameEntries } = await loadEntries();
    const vault = (await this.#parts.openVault(vaultId)).connect();
    const input = ExportScheduleActionInputSchema.parse(this.#taskOf(scheduleId).actionInput);
    const { missingCount, ...lasting } = nameEntries(vault, input);
    // Versions before kept the vault's numbers.
    if (lasting.exportConfig !== input.exportConfig && lasting.entryUids?.length) {
      // nameEntries gives back the same exportConfig object when there were no numbers to replace,
      // so a different one means that names were found just now. If none of the numbers was found,
      // they stay stored.
      await this.#changeInput(scheduleId, lasting);
    }
    // Each part counts another loss. Of 5 stored numbers 4 get a name: 0 + 1. Later, 3 of the 4
    // stored names are left: 1 + 0. The default of 0 is for exports without chosen entries.
    const { missingEntries = 0, ...found } = findEntries(vault, lasting);
    return { ...found, missingEntries: missingEntries + missingCount };
  }

  /** Leaves alone what the user has changed during the run. */
  recordExecution(scheduleId: string, lastExecution: LastExecution): Promise<void> {
    return this.#changeInput(scheduleId, { lastExecution });
  }

  async #changeInput(scheduleId: string, changes: Partial<ExportScheduleActionInput>): Promise<void> {
    // Read right before writing, so that changes made since the caller last looked are kept. The
    // merge is shallow: a given key replaces the whole old value.
    const { actionInput } = this.#taskOf(scheduleId);
    await this.#scheduler.updateActionInput(scheduleId, { ...actionInput, ...changes });
  }

  #taskOf(scheduleId: string): ScheduledTaskConfig {
    const task = this.#scheduler.getTask(scheduleId);
    if (!task || !isExportSchedule(task)) throw new Error(`Export schedule not found: ${scheduleId}`);
    return task;
  }

  #summarize(task: ScheduledTaskConfig): ExportScheduleSummary | undefined {
    const { id: scheduleId, name, cronExpression, timezone = LOCAL_TIMEZONE, enabled } = task;
    // Doesn't throw, as one broken schedule would otherwise empty the whole list.
    const { data: input, error } = ExportScheduleActionInputSchema.safeParse(task.actionInput);
    if (!input) {
      this.#parts.logger.warn("An export schedule can't be read", { scheduleId, error });
      return undefined;
    }
    const { exportConfig, mergeConfig, createdAt, lastExecution } = input;
    return {
      scheduleId,
      name,
      cronExpression,
      timezone,
      enabled,
      exportConfig,
      createdAt,
      ...(mergeConfig && { mergeConfig }),
      ...(lastExecution && { lastRunAt: lastExecution.timestamp, lastRunSuccess: lastExecution.success }),
      ...nextRun(task),
    };
  }

  /** The scheduler has tasks of others, too. Only what was scheduled here can be changed here. */
  async #attempt<Outcome extends { readonly message: string }>(
    scheduleId: string,
    failure: string,
    work: (scheduler: Scheduler) => Promise<Outcome>,
  ): Promise<(Outcome & { success: true }) | { success: false; message: string }> {
    try {
      // Throws without a scheduler, so it has to stay inside the try to become a failure answer.
      const scheduler = this.#scheduler;
      if (!isExportSchedule({ id: scheduleId })) throw new Error(`Export schedule not found: ${scheduleId}`);
      // The await keeps rejections of the work inside the try; its message is joined with success:
      // true.
      return { success: true, ...(await work(scheduler)) };
    } catch (error) {
      return { success: false, message: `${failure}: ${messageOf(error)}` };
    }
  }

  get #scheduler(): Scheduler {
    const scheduler = this.#parts.findScheduler();
    if (!scheduler) throw new Error("SchedulerSubsystem not available");
    return scheduler;
  }
}

// Most people have no regular exports.
const loadEntries = () => import("./lasting-entries.ts");

const exportedBy = ({ actionInput }: ScheduledTaskConfig) =>
  ExportScheduleActionInputSchema.safeParse(actionInput).data?.exportConfig.datastoreId;

const isExportSchedule = ({ id }: Pick<ScheduledTaskConfig, "id">) => id.startsWith(ID_PREFIX);

/** Nothing where the schedule makes no sense. */
export function calculateNextRunTime(cronExpression: string, timezone?: string): number | undefined {
  try {
    // A cron expression or time zone that nextRunOf rejects ends in undefined, as does one without
    // a next run.
    return nextRunOf({ cronExpression, timezone })?.getTime();
  } catch {
    return undefined;
  }
}

/**
 * Made for spreading: without a next run the key nextRunAt is absent instead of undefined.
 */
function nextRun({ cronExpression, timezone }: Pick<ScheduledTaskConfig, "cronExpression" | "timezone">) {
  const nextRunAt = calculateNextRunTime(cronExpression, timezone);
  return nextRunAt === undefined ? {} : { nextRunAt };
}
