import { defineNativeEvaluator } from "../define-native-evaluator.ts";
import { category, evaluatorOf } from "./category.ts";
import { countsOf, firstOf } from "./count-rules.ts";
import { warnOf } from "./warn-of.ts";

export const ICS_CALENDAR_EVALUATOR = defineNativeEvaluator({
  ...evaluatorOf("ics-calendar"),
  summary: "Compares the events of calendar files with those in the vault.",
  sourceInventoryUnavailableCode: "ICS_SOURCE_INVENTORY_UNAVAILABLE",
  sourceInventoryUnavailableMessage:
    "The ICS evaluator needs source counts for calendars, events, recurrence, attendees, alarms, locations, URLs, and dates.",
  categories: [
    category(
      "calendars",
      "Calendars",
      "calendar files",
      firstOf("totalFilesProcessed", "calendars.totalCount"),
      "calendars",
    ),
    category(
      "events",
      "Events",
      "VEVENT records",
      firstOf("totalEventsProcessed", "events.totalCount"),
      "calendarEvents",
    ),
    category("recurrence", "Recurrence", "RRULE", firstOf("recurrence.ruleCount"), "recurrenceRules"),
    category("attendees", "Attendees", "ATTENDEE", firstOf("attendees.totalCount"), "attendees"),
    category("alarms", "Alarms", "VALARM records", firstOf("alarms.totalCount"), "alarms"),
    category("locations", "Locations", "LOCATION", firstOf("locations.eventCount"), "locations"),
    category("urls", "URLs", "URL", firstOf("links.urlCount"), "urls"),
    category("dates", "Date Fields", "DTSTART and DTEND", firstOf("dates.eventDateCount"), "eventDates"),
  ],
  caveats: (analysis) => {
    const count = countsOf(analysis);
    return warnOf("ICS_SKIPPED_SOURCE_ITEMS", "The ICS importer reported skipped files or events.", {
      filesSkipped: count("filesSkipped"),
      eventsSkipped: count("eventsSkipped"),
    });
  },
});
