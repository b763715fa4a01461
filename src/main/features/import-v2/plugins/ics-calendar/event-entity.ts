/*
 * Describes one parsed event as an entity with properties, a shape and flags, plus a bookmark
 * component when it has a URL. Texts pass through the normalizers and dates through `readDate`, so
 * a missing or unreadable value ends as a fallback, null or undefined.
 */
import { recordOf } from "../../../../../../shared/values.ts";
import { DatasourceSubtypes } from "../../shared/vocabulary/datasource-subtypes.ts";
import { EntityType } from "../../shared/vocabulary/entity-type.ts";
import { DEFAULT_PROPERTY_FLAGS } from "../../shared/vocabulary/property-flags.ts";
import { CalendarShapes, EventVariants } from "../../shared/vocabulary/shapes.ts";
import type { EmbeddedEntity } from "../ai-conversations/embedded-entity.ts";
import { type CalendarEvent, readDate, readRecurrenceRule } from "./calendar-records.ts";
import { normalizeIcsText, normalizeOptionalIcsText } from "./ics-text.ts";

/** `time` is that of the event's block: it stands for what the calendar doesn't date. */
export function extractEventEntity(event: CalendarEvent, time: Date, hasFiles: boolean) {
  // Read once, as it decides on the component and on two flags: a URL counts as an attachment here
  // even when the event has no files.
  const url = extractUrlComponent(event);
  // The shape can carry both variants, for instance for a yearly birthday, while `detectVariant`
  // settles on one.
  const variants = [
    ...(event.rrule ? [EventVariants.RECURRING] : []),
    ...(readDate(event.start) && event.start?.dateOnly ? [EventVariants.ALL_DAY] : []),
  ];
  return {
    entity: {
      type: EntityType.Event,
      subtype: DatasourceSubtypes.ICalendar.event,
      properties: mapEventProperties(event, time, hasFiles),
    },
    ...(url && { component_entities: [url] }),
    shape: CalendarShapes.entry.event(variants),
    propertyFlags: {
      ...DEFAULT_PROPERTY_FLAGS,
      hasAttachments: url !== undefined || hasFiles,
      hasLink: url !== undefined || /https?:\/\/\S/.test(normalizeIcsText(event.description)),
    },
  };
}

/**
 * The start and the creation date fall back to `time`, so they hold a valid date in any case. An
 * end that is missing stays undefined, and one that can't be read becomes null. A series is also
 * recognised by its single dates when it has no rule.
 */
function mapEventProperties(event: CalendarEvent, time: Date, hasFiles: boolean) {
  const rule = readRecurrenceRule(event);
  const attendees = listAttendees(event);
  return {
    title: normalizeIcsText(event.summary, "Untitled Event"),
    description: normalizeOptionalIcsText(event.description),
    location: normalizeOptionalIcsText(event.location),
    start_datetime: (readDate(event.start) ?? time).toISOString(),
    end_datetime: event.end && (readDate(event.end)?.toISOString() ?? null),
    is_all_day: event.datetype === "date",
    is_recurring: Boolean(event.rrule ?? event.recurrences),
    recurrence_rule: rule && JSON.stringify(rule),
    organizer: normalizeOptionalIcsText(event.organizer),
    organizer_name: normalizeOptionalIcsText(parametersOf(event.organizer).CN),
    attendees: attendees.length > 0 ? attendees : undefined,
    created_at: (readDate(event.created) ?? time).toISOString(),
    updated_at: readDate(event.lastmodified)?.toISOString() ?? null,
    url: normalizeOptionalIcsText(event.url),
    has_attachments: hasFiles,
    reminders: event.alarms?.length ? JSON.stringify(event.alarms) : undefined,
    variant: detectVariant(event),
  };
}

/**
 * The parser gives one attendee by itself and several as a list, so both are brought into a list
 * first. A status such as "ACCEPTED" becomes "accepted".
 */
function listAttendees({ attendee }: CalendarEvent) {
  return [attendee ?? []].flat().map((person: unknown) => {
    const { CN, PARTSTAT } = parametersOf(person);
    return {
      email: normalizeIcsText(person),
      name: normalizeOptionalIcsText(CN),
      status: normalizeOptionalIcsText(PARTSTAT)?.toLowerCase(),
    };
  });
}

const parametersOf = (line: unknown) => recordOf(recordOf(line).params);

/**
 * The first match wins: a weekly event with attendees is a meeting, and a yearly whole day is
 * recurring.
 */
function detectVariant(event: CalendarEvent): string {
  if (event.attendee) return EventVariants.MEETING;
  if (event.rrule) return EventVariants.RECURRING;
  return event.datetype === "date" ? EventVariants.ALL_DAY : "single";
}

/**
 * An event has at most one such component, so its id can be fixed. Without a title it is called
 * "Event URL".
 */
function extractUrlComponent(event: CalendarEvent): EmbeddedEntity | undefined {
  const url = normalizeIcsText(event.url);
  if (!url) return undefined;
  return {
    component_id: "comp_url_000",
    entity_type: EntityType.Bookmark,
    entity_subtype: "icscalendar-url",
    entity_properties: {
      url,
      title: normalizeIcsText(event.summary, "Event URL"),
      description: normalizeOptionalIcsText(event.description),
    },
    relationship: "embedded",
    source: "metadata",
    placement: "appended",
    role: "embedded",
  };
}
