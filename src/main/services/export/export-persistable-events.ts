/*
 * Maps the start and the three endings of an export to the domain types of the event store;
 * progress and merge events have no mapping here.
 */
import { ExportEventType } from "../../../../shared/channels/export.ts";
import type { PersistableEventMapping } from "../event-store/persistable-event-registry.ts";

export const EXPORT_PERSISTABLE_EVENTS: readonly PersistableEventMapping[] = [
  { channel: ExportEventType.STARTED, domainType: "export.started" },
  { channel: ExportEventType.COMPLETED, domainType: "export.completed" },
  { channel: ExportEventType.FAILED, domainType: "export.failed" },
  { channel: ExportEventType.CANCELLED, domainType: "export.cancelled" },
];
