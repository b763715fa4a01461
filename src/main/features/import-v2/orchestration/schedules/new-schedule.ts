import { randomUUID } from "node:crypto";
import type {
  ScheduleCreation,
  ScheduleRequests,
} from "../../../../../../shared/imports/schedule-requests.ts";
import { DIContainer } from "../../../../core/container/di-container.ts";
import { findService } from "../../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../../core/container/service-tokens.ts";
import type { NamedLogger } from "../../../../core/logging/named-logger.ts";
import { openUserVault } from "../../../../database/vault/open-user-vault.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { SchedulerSubsystem } from "../../../../services/scheduler/scheduler-subsystem.ts";
import { nextRunOf } from "../../../../services/scheduler/task-timer.ts";
import { validateScheduleDatastoreDatasourceBinding } from "./datastore-binding.ts";
import {
  type BaseDatastoreImportSchedule,
  IMPORT_TASK_KIND,
  SCHEDULED_UPDATE_ACTION_ID,
} from "./import-schedule.ts";
import type { ScheduleKind } from "./schedule-kinds.ts";

type AnyRequest = Pick<
  ScheduleRequests[keyof ScheduleRequests],
  "schedule" | "datastoreId" | "runImmediately"
>;

export const NO_VAULT = "No active vault selected. Cannot create schedule without a target vault.";

export const refuse = (error: string) => ({ success: false, error }) as const;

/** What all scheduled imports have in common while they are created. */
export class NewSchedule {
  readonly #kind: ScheduleKind;
  readonly #request: AnyRequest;
  readonly #vaultId: string | undefined;
  readonly #logger: NamedLogger;

  /** In the active vault unless another one is named. */
  constructor(kind: ScheduleKind, request: AnyRequest, vaultId: string | undefined, logger: NamedLogger) {
    this.#kind = kind;
    this.#request = request;
    this.#vaultId = vaultId;
    this.#logger = logger;
  }

  resolveScheduler(): Pick<SchedulerSubsystem, "registerTask" | "triggerTaskNow"> {
    const scheduler: SchedulerSubsystem | undefined = DIContainer.getInstance().resolve(
      ServiceTokens.SchedulerSubsystem,
    );
    if (!scheduler) throw new Error("SchedulerSubsystem not available");
    return scheduler;
  }

  async findVaultId(): Promise<string | undefined> {
    const vaultId =
      this.#vaultId ?? (await findService(ServiceTokens.VaultSubsystem)?.resolveActiveVaultId());
    return vaultId ? (await openUserVault(vaultId)).id : undefined;
  }

  /** Says why the datastore that the request names can't follow the source. */
  findDatastoreObstacle(vaultId: string, expectedDatasourceName: string): Promise<string | undefined> {
    const { datastoreId } = this.#request;
    const scheduleKind = this.#kind.name;
    return validateScheduleDatastoreDatasourceBinding({
      vaultId,
      datastoreId,
      expectedDatasourceName,
      scheduleKind,
    });
  }

  /** `part` tells one of several tasks from the others. Gives the task's id; its first import is not waited for. */
  async register(record: BaseDatastoreImportSchedule, part?: string): Promise<string> {
    const { taskIdPrefix, taskNamePrefix, nameInLog } = this.#kind;
    const { cronExpression, timezone } = this.#request.schedule;
    const scheduler = this.resolveScheduler();
    const taskId = `${taskIdPrefix}${randomUUID()}`;
    await scheduler.registerTask({
      id: taskId,
      name: `${taskNamePrefix}${record.datastoreConfig.name}`,
      cronExpression,
      timezone,
      enabled: true,
      actionId: SCHEDULED_UPDATE_ACTION_ID,
      actionInput: record,
      taskKind: IMPORT_TASK_KIND,
    });
    this.#logger.info(`Created ${nameInLog} schedule`, { taskId, cronExpression });
    if (this.#request.runImmediately !== false) {
      scheduler.triggerTaskNow(taskId).catch((error) => {
        const message = part
          ? `Immediate ${nameInLog} import failed for ${part}`
          : `Immediate ${nameInLog} import failed`;
        this.#logger.error(message, { taskId, error: messageOf(error) });
      });
    }
    return taskId;
  }

  answerOne(taskId: string): ScheduleCreation {
    return { success: true, ...this.#describe(), taskId };
  }

  answerSeveral(taskIds: readonly string[]): ScheduleCreation {
    return { success: true, ...this.#describe(), taskIds, count: taskIds.length };
  }

  #describe() {
    const { datastoreId, schedule } = this.#request;
    const nextRunTime = nextRunOf(schedule)?.toISOString();
    return { ...(datastoreId && { datastoreId }), ...(nextRunTime && { nextRunTime }) };
  }
}
