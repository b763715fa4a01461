import type { PluginBlockOutput } from "../../../../framework/plugin-block-output.ts";
import { DocumentShapes } from "../../../../shared/vocabulary/shapes.ts";
import type { PstAppointment, PstCalendarRecord, PstChangedDate } from "../pst-records.ts";
import { extractCalendarEntity, PLATFORM } from "./pst-entities.ts";
import { ROOT_IDS } from "./root-blocks.ts";

export function buildCalendarItemBlock(event: PstCalendarRecord, sequence: number): PluginBlockOutput {
  const { sourceUid, subject, ctime, mtime, startTime, endTime, changedDates } = event;
  return {
    source_uid: sourceUid,
    content: subject,
    container: ROOT_IDS.calendar,
    sequence,
    ctime,
    mtime,
    structure_type: "tree",
    is_boundary: true,
    is_entry: true,
    ...((startTime || endTime) && {
      additional_dates: { ...(startTime && { startDate: startTime }), ...(endTime && { endDate: endTime }) },
    }),
    metadata: {
      ...extractCalendarEntity(event),
      original: {
        messageClass: event.messageClass,
        startTime: startTime?.toISOString() ?? null,
        endTime: endTime?.toISOString() ?? null,
        location: event.location,
        requiredAttendees: event.requiredAttendees,
        optionalAttendees: event.optionalAttendees,
        originalFolderPath: event.originalFolderPath,
        ...(changedDates.length > 0 && { recurrences: Object.fromEntries(changedDates.map(describeChange)) }),
      },
      processed_data: { blockType: "calendar-item", datasource: PLATFORM },
    },
  };
}

/** As calendar files tell it. */
function describeChange(changed: PstChangedDate, index: number) {
  const { startTime, endTime, isAllDay, subject, location } = changed;
  const start = startTime?.toISOString();
  const end = endTime?.toISOString();
  const facts = { start, end, summary: subject, location, ...(isAllDay && { datetype: "date" }) };
  return [start ?? String(index), facts];
}

type Detailed = PstAppointment &
  Pick<PstCalendarRecord, "sourceUid" | "ctime" | "mtime" | "messageClass" | "originalFolderPath"> &
  Partial<Pick<PstCalendarRecord, "requiredAttendees" | "optionalAttendees">>;

/** By this text, searches find an appointment, and the mails about it. */
export function buildCalendarDetailsBlock(event: Detailed, sequence = 0): PluginBlockOutput {
  const { sourceUid, ctime, mtime, messageClass, isAllDay } = event;
  return {
    source_uid: `${sourceUid}:details`,
    content: describeEvent(event),
    container: sourceUid,
    sequence,
    ctime,
    mtime,
    structure_type: "sequence",
    is_boundary: false,
    is_entry: false,
    metadata: {
      shape: DocumentShapes.item.paragraph(),
      original: { messageClass, ...(isAllDay && { is_all_day: true }) },
      processed_data: { blockType: "calendar-details", datasource: PLATFORM },
    },
  };
}

function describeEvent(event: Detailed): string {
  const { startTime, endTime, location, requiredAttendees, optionalAttendees, originalFolderPath } = event;
  const details = [
    ["Start", startTime?.toISOString()],
    ["End", endTime?.toISOString()],
    ["Location", location],
    ["Required", requiredAttendees],
    ["Optional", optionalAttendees],
    ["Original Folder", originalFolderPath || "(unknown)"],
  ];
  return details
    .filter(([, value]) => value)
    .map(([label, value]) => `${label}: ${value}`)
    .join("\n");
}
