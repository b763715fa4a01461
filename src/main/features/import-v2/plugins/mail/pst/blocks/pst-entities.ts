/*
 * Maps mail, calendar and contact records, and the three root collections, to the entity, shape
 * and, for items, property flags that their blocks carry as metadata. Each extract function first
 * settles a subtype or variant where it has one, then fills the properties. Mails that carry an
 * appointment share the appointment mapping with calendar events, so a change there affects both.
 * Empty strings mostly become undefined or are left out, so that a property is either meaningful
 * or absent.
 */
import type { BlockMetadata } from "../../../../framework/block-metadata.ts";
import { EntityType } from "../../../../shared/vocabulary/entity-type.ts";
import {
  CalendarShapes,
  DocumentShapes,
  EmailVariants,
  EventVariants,
  ListShapes,
} from "../../../../shared/vocabulary/shapes.ts";
import type { PstAppointment, PstCalendarRecord, PstContactRecord, PstEmailRecord } from "../pst-records.ts";
import { fullNameOf } from "../reading/parse-item.ts";
import { computePropertyFlags } from "./property-flags.ts";

export type PstCategory = "emails" | "calendar" | "contacts";

export const PLATFORM = "outlook-pst";
const DAY_MS = 86_400_000;

/** The first that holds counts. */
const EMAIL_VARIANTS: readonly (readonly [variant: string, holds: (email: PstEmailRecord) => boolean])[] = [
  ["email-with-attachments", ({ attachments }) => attachments.length > 0],
  ["email-thread", ({ threadId, conversationTopic }) => threadId !== "" && conversationTopic !== ""],
  ["email-html", ({ bodyHtml }) => bodyHtml !== ""],
];

export function extractEmailEntity(email: PstEmailRecord) {
  // The subtype comes from the folder path alone. It also picks the shape: only "sent" gets the
  // sent shape, so a draft keeps its subtype but is shaped like a received mail.
  const subtype = detectEmailSubtype(email.originalFolderPath);
  const variant = detectEmailVariant(email);
  return {
    entity: { type: EntityType.Email, subtype, variant, properties: mapEmailProperties(email, variant) },
    shape: DocumentShapes.entry.email(subtype === "sent" ? EmailVariants.SENT : EmailVariants.RECEIVED),
    propertyFlags: computePropertyFlags(email.attachments, email.bodyText || email.bodyHtml),
  } satisfies BlockMetadata;
}

function mapEmailProperties(email: PstEmailRecord, variant: string) {
  const { subject, senderName, senderEmail, to, cc, bcc, internetMessageId, threadId, attachments } = email;
  // The ctime must be a valid date, since toISOString throws on an invalid one.
  const date = email.ctime.toISOString();
  return {
    subject,
    from: senderEmail || senderName,
    from_name: senderName || undefined,
    to,
    cc,
    bcc,
    date,
    timestamp: date,
    message_id: internetMessageId.replace(/^<|>$/g, "") || undefined,
    thread_id: threadId,
    has_attachments: attachments.length > 0,
    ...(email.appointment && { appointment: mapAppointmentProperties(email.appointment) }),
    platform: PLATFORM,
    variant,
  };
}

/**
 * The order of the table decides: an HTML mail with an attachment is "email-with-attachments", not
 * "email-html". "email-plain" is left for mails to which no entry applies.
 */
export function detectEmailVariant(email: PstEmailRecord): string {
  return EMAIL_VARIANTS.find(([, holds]) => holds(email))?.[0] ?? "email-plain";
}

/**
 * Matches parts of the whole path in any case, and tests drafts first: "Sent/Drafts" gives
 * "draft", although it contains "sent" as well.
 */
export function detectEmailSubtype(folderPath: string): "draft" | "sent" | "received" {
  const path = folderPath.toLowerCase();
  if (path.includes("draft")) return "draft";
  return path.includes("sent") || path.includes("outbox") ? "sent" : "received";
}

export function extractCalendarEntity(event: PstCalendarRecord) {
  const { subject: title, attachments, bodyText } = event;
  // The shape takes all variants, but the entity has room for one. All-day comes first in the
  // list, so an all-day meeting is recorded as all-day.
  const variants = detectCalendarVariants(event);
  return {
    entity: {
      type: EntityType.Event,
      subtype: "ical",
      ...(variants[0] && { variant: variants[0] }),
      properties: {
        title,
        ...mapAppointmentProperties(event),
        has_attachments: attachments.length > 0,
        platform: PLATFORM,
      },
    },
    shape: DocumentShapes.entry.event(variants),
    propertyFlags: computePropertyFlags(attachments, bodyText),
  } satisfies BlockMetadata;
}

/**
 * Times may be null, and then give undefined. The all-day flag and the recurrence fields are added
 * only when set, so a single appointment has no recurrence keys.
 */
function mapAppointmentProperties(appointment: PstAppointment) {
  const { startTime, endTime, location, isAllDay } = appointment;
  const { recurrence, recurrenceTimeZone, recurrenceEnd } = appointment;
  return {
    startDate: startTime?.toISOString(),
    endDate: endTime?.toISOString(),
    location: location || undefined,
    ...(isAllDay && { is_all_day: true }),
    ...(recurrence && { recurrence }),
    ...(recurrenceTimeZone && { recurrence_time_zone: recurrenceTimeZone }),
    ...(recurrenceEnd && { recurrence_end: recurrenceEnd }),
  };
}

export function detectCalendarVariants(event: PstCalendarRecord): string[] {
  const { startTime, endTime, requiredAttendees, optionalAttendees } = event;
  // Goes by duration and not by the record's isAllDay flag: from 03:04 to 03:04 on the next day is
  // exactly 86,400,000 ms and counts. If either time is null, it doesn't.
  const isAllDay = startTime && endTime && endTime.getTime() - startTime.getTime() >= DAY_MS;
  const isMeeting = requiredAttendees || optionalAttendees;
  return [...(isAllDay ? [EventVariants.ALL_DAY] : []), ...(isMeeting ? [EventVariants.MEETING] : [])];
}

export function extractContactEntity(contact: PstContactRecord) {
  const { displayName, givenName, surname, companyName, title, emailAddresses, phones, more } = contact;
  // The mobile number is preferred, then business, then home. If all three are empty, phone falls
  // back to the first of the further numbers, and the phones property is left out.
  const ownPhone = phones.mobile || phones.business || phones.home;
  return {
    entity: {
      type: EntityType.Contact,
      subtype: PLATFORM,
      properties: {
        name: displayName || fullNameOf(contact) || undefined,
        email: emailAddresses[0],
        phone: ownPhone || more.phones[0]?.value,
        first_name: givenName || undefined,
        last_name: surname || undefined,
        organization: companyName || undefined,
        job_title: title || undefined,
        emails: emailAddresses.length > 0 ? emailAddresses : undefined,
        phones: ownPhone ? phones : undefined,
        nickname: more.nickname || undefined,
        platform: PLATFORM,
      },
    },
    shape: ListShapes.item.contact(["outlook"]),
    propertyFlags: computePropertyFlags(contact.attachments),
  } satisfies BlockMetadata;
}

export function extractRootEntity(category: PstCategory) {
  // Calendars take their archive shape from another vocabulary than mails and contacts, which
  // share the list shapes.
  const shapes = category === "calendar" ? CalendarShapes : ListShapes;
  const properties = { category, platform: PLATFORM };
  return {
    entity: { type: EntityType.Collection, subtype: "generic", properties },
    shape: shapes.container.archive(),
  } satisfies BlockMetadata;
}
