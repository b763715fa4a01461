/*
 * Connects the update service with the rest of the application: its status goes to the event bus,
 * its checks and the restart become actions, and a scheduled task runs the check. The first check
 * after the start is a run of that same task, triggered by a timer. A missing registry or
 * scheduler, or a registration that fails, doesn't stop the start.
 */
import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import type { LogAttributes } from "../../core/logging/named-logger.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { messageOf } from "../../libs/message-of.ts";
import { LOCAL_TIMEZONE } from "../scheduler/scheduled-task-config.ts";
import { createUpdateActions } from "./create-update-actions.ts";
import { UpdateCheckService, type UpdateCheckServiceParts } from "./update-check-service.ts";
import { UpdateStatusPublisher } from "./update-status-publisher.ts";

const SUBSYSTEM_NAME = "auto-update";
/**
 * Registration and the check after the start must use the same id, since the scheduler is asked
 * for the task by it.
 */
const TASK_ID = "system:auto-update-check";
/**
 * At minute 0 of the hours 0, 6, 12 and 18, in the local timezone that the task is registered
 * with.
 */
const EVERY_SIX_HOURS = "0 */6 * * *";
const STARTUP_CHECK_DELAY_MS = 30_000;

/** Checks for newer releases after the start and every six hours, and when somebody asks. */
export class AutoUpdateSubsystem extends SubSystemBaseClass {
  protected override readonly logger = OTelLoggerFactory.getLogger("kestrune.features.auto-update");
  readonly updateCheckService: UpdateCheckService;
  /**
   * Kept so that a shutdown within the first 30 seconds can still cancel the check.
   */
  #startupCheckTimeout: NodeJS.Timeout | undefined;

  constructor(eventBus: CentralEventBus, parts: UpdateCheckServiceParts) {
    super(eventBus, { subsystemName: SUBSYSTEM_NAME });
    this.updateCheckService = new UpdateCheckService(parts);
  }

  override async initialize(): Promise<void> {
    this.logger.info("[AutoUpdateSubsystem] Initializing", {
      taskId: TASK_ID,
      cronExpression: EVERY_SIX_HOURS,
      startupDelayMs: STARTUP_CHECK_DELAY_MS,
    });
    await super.initialize();
    // The publisher is set before the handlers are in place, so that the first notice of the
    // updater can already be published.
    this.updateCheckService.setStatusPublisher(new UpdateStatusPublisher(this.eventBus, SUBSYSTEM_NAME));
    this.updateCheckService.initializePersistentHandlers(this.logger);
    this.registerAction();
    // Awaited before the timer is set, because the timer's check triggers this task. A failure is
    // caught inside, so the timer is set even then.
    await this.registerAutoUpdateTask();
    this.scheduleStartupCheck();
    this.logger.info("[AutoUpdateSubsystem] Initialized successfully");
  }

  override async shutdown(): Promise<void> {
    this.logger.info("[AutoUpdateSubsystem] Shutting down");
    // Comes first, so that no check begins while the rest is being shut down. It does nothing if
    // the timer was never set.
    clearTimeout(this.#startupCheckTimeout);
    this.updateCheckService.shutdown();
    await super.shutdown();
  }

  registerAction(): void {
    // Without a registry there is nobody to offer the actions to, and the start goes on.
    if (!findService(ServiceTokens.ActionRegistry)) return;
    try {
      const actions = createUpdateActions(this.updateCheckService, this.logger);
      this.offerActions(actions);
      this.logger.info("[AutoUpdateSubsystem] Registered auto-update actions", {
        actionIds: actions.map(({ id }) => id),
      });
    } catch (error) {
      this.logger.warn("[AutoUpdateSubsystem] Failed to register actions", { error: messageOf(error) });
    }
  }

  async registerAutoUpdateTask(): Promise<void> {
    this.logger.info("[AutoUpdateSubsystem] Registering auto-update task with scheduler", {
      taskId: TASK_ID,
      cronExpression: EVERY_SIX_HOURS,
    });
    // Looked up only now, so the scheduler must have been registered in the container before this
    // runs.
    const scheduler = findService(ServiceTokens.SchedulerSubsystem);
    if (!scheduler) {
      this.logger.error("[AutoUpdateSubsystem] SchedulerSubsystem not found in DI container", {
        hint: "Ensure AutoUpdateSubsystem.initialize() is called after SchedulerSubsystem.initialize()",
      });
      return;
    }
    try {
      await scheduler.registerTask({
        id: TASK_ID,
        name: "Auto Update Check",
        cronExpression: EVERY_SIX_HOURS,
        timezone: LOCAL_TIMEZONE,
        enabled: true,
        actionId: "system.checkAppUpdate",
        actionInput: {},
        taskKind: "system",
      });
      this.logger.info("[AutoUpdateSubsystem] Auto-update task registered successfully", { taskId: TASK_ID });
    } catch (error) {
      this.logger.error("[AutoUpdateSubsystem] Failed to register auto-update task", describe(error));
    }
  }

  scheduleStartupCheck(): void {
    this.logger.info("[AutoUpdateSubsystem] Scheduling initial update check after startup", {
      delayMs: STARTUP_CHECK_DELAY_MS,
      delayMinutes: Math.round(STARTUP_CHECK_DELAY_MS / 60_000),
    });
    // The promise can be dropped, since a failing trigger is caught and logged within the method.
    this.#startupCheckTimeout = setTimeout(() => void this.#checkAfterStartup(), STARTUP_CHECK_DELAY_MS);
    // The waiting timer alone doesn't keep the process alive.
    this.#startupCheckTimeout.unref();
  }

  async #checkAfterStartup(): Promise<void> {
    this.logger.info("[AutoUpdateSubsystem] Triggering initial startup update check");
    // Looked up again instead of being kept from the registration, as half a minute has passed
    // since.
    const scheduler = findService(ServiceTokens.SchedulerSubsystem);
    if (!scheduler) {
      this.logger.warn("[AutoUpdateSubsystem] SchedulerSubsystem not available for startup check");
      return;
    }
    try {
      // As its schedule would, so that the user's settings hold.
      const executionId = await scheduler.triggerScheduledRun(TASK_ID);
      this.logger.info("[AutoUpdateSubsystem] Startup update check triggered", {
        executionId,
        taskId: TASK_ID,
      });
    } catch (error) {
      this.logger.error("[AutoUpdateSubsystem] Failed to trigger startup update check", describe(error));
    }
  }
}

/**
 * Anything can be thrown, and only an Error has a stack. For a thrown string the message is all
 * there is.
 */
function describe(error: unknown): LogAttributes {
  return { error: messageOf(error), stack: error instanceof Error ? error.stack : undefined };
}
