import { SchedulerEventType } from "../../../../shared/channels/scheduler.ts";
import type { PersistableEventMapping } from "../event-store/persistable-event-registry.ts";

export const SCHEDULER_PERSISTABLE_EVENTS: readonly PersistableEventMapping[] = [
  { channel: SchedulerEventType.TASK_REGISTERED, domainType: "schedule.registered" },
  { channel: SchedulerEventType.TASK_UNREGISTERED, domainType: "schedule.unregistered" },
  { channel: SchedulerEventType.TASK_ENABLED, domainType: "schedule.enabled" },
  { channel: SchedulerEventType.TASK_DISABLED, domainType: "schedule.disabled" },
  { channel: SchedulerEventType.TASK_STARTED, domainType: "schedule.started" },
  { channel: SchedulerEventType.TASK_COMPLETED, domainType: "schedule.completed" },
  { channel: SchedulerEventType.TASK_FAILED, domainType: "schedule.failed" },
];
