/*
 * Counts notes by the attributes they carry: place, origin, author, application and reminder. Each
 * `add` raises the counters of one note and its attachments, and `finish` sorts them into three
 * sections. Two of these are the live counters, so nothing may be added afterwards.
 */
import type { EnexNote } from "../enex/enex-note.ts";
import { Tally, zeros } from "./counts.ts";
import type { EnexSourceAnalysis } from "./source-analysis.ts";

/** Where notes were written, by whom and with what, and which remind of something. */
export function collectNoteFacts() {
  const geospatial = zeros("notesWithLocation", "resourcesWithGps", "notesWithPlaceName");
  const origins = zeros("webClipCount", "withContentClass", "withSubjectDate");
  const reminders = zeros("notesWithReminder", "withReminderTime", "completedReminders");
  const authors = new Tally();
  const applications = new Tally();
  return {
    // The first child of a note is its content, and the rest are its attachments.
    add({ data: { noteAttributes = {} }, children: [, ...resources] }: EnexNote): void {
      const { author, sourceApplication, reminderTime, reminderDoneTime, reminderOrder } = noteAttributes;
      // Tests for presence only, so an attribute with an empty text counts as given.
      const has = (name: string) => noteAttributes[name] !== undefined;
      if (isLocated(noteAttributes)) geospatial.notesWithLocation += 1;
      if (has("placeName")) geospatial.notesWithPlaceName += 1;
      geospatial.resourcesWithGps += resources.filter(({ data }) => isLocated(data.attributes ?? {})).length;
      if (author !== undefined) authors.add(author);
      if (sourceApplication !== undefined) applications.add(sourceApplication);
      if (has("sourceUrl")) origins.webClipCount += 1;
      if (has("contentClass")) origins.withContentClass += 1;
      if (has("subjectDate")) origins.withSubjectDate += 1;
      // Notes without a reminder have the order 0.
      if (reminderTime || reminderDoneTime || reminderOrder) reminders.notesWithReminder += 1;
      // The reminder counters overlap: a note with a time that is also done raises all three, one
      // with only an order raises just the first.
      if (reminderTime) reminders.withReminderTime += 1;
      if (reminderDoneTime) reminders.completedReminders += 1;
    },
    finish(): Pick<EnexSourceAnalysis, "geospatial" | "authorship" | "reminders"> {
      const authorCounts = authors.toRecord();
      const sourceApplicationCounts = applications.toRecord();
      return { geospatial, authorship: { authorCounts, sourceApplicationCounts, ...origins }, reminders };
    },
  };
}

/**
 * Needs both coordinates. The comparison with `undefined` lets 0 pass, a valid value on the
 * equator or the prime meridian.
 */
function isLocated({
  latitude,
  longitude,
}: {
  readonly latitude?: number;
  readonly longitude?: number;
}): boolean {
  return latitude !== undefined && longitude !== undefined;
}
