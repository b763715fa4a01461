/*
 * Turns one opened archive item into the record of a mail, an appointment or a contact, without
 * its attachments. parseItem picks the reader for the kind; each reader takes texts, dates and
 * flags from the item, falls back where one is missing, and builds a uid from what the item says.
 * Dates of a changed series come later through parseChangedDate, which needs the parsed series.
 * Only the reading of bodies catches errors here; whatever else the item throws passes to the
 * caller. The body, subject and address helpers also serve the writing of mail files.
 */
import { sourceTimeOrEpoch } from "../../../../framework/source-time-or-epoch.ts";
import { toDay } from "../blocks/in-whole-days.ts";
import type {
  MoreOfContact,
  PstAppointment,
  PstBodies,
  PstCalendarRecord,
  PstChangedDate,
  PstContactRecord,
  PstEmailRecord,
  PstKind,
  PstRecord,
} from "../pst-records.ts";
import type { TextProperty } from "./property-numbers.ts";
import type { PstItem } from "./pst-archive.ts";
import { buildSourceUid, buildThreadId } from "./source-uid.ts";

/** An item, and where it was found. */
export interface FoundItem {
  readonly item: PstItem;
  readonly nodeId: string;
  readonly folderPath: string;
}

/** What an item says by itself. Its attachments come later. */
export type ParsedItem = PstRecord extends infer Record
  ? Record extends PstRecord
    ? Parsed<Record>
    : never
  : never;

/**
 * Applied to one kind at a time, because Omit on the whole union would keep just the keys that all
 * kinds share. ArchiveStager adds the two left-out fields once it has extracted the attachments.
 */
type Parsed<Record extends PstRecord> = Omit<Record, "attachments" | "digests">;

const NO_SUBJECT = "(no subject)";

/** Stands where a date is missing, and for the end of what has none. */
const NO_YEAR = 4500;

/**
 * The order here is the order of a contact's further numbers. Mobile, business and home are absent
 * because parseContactItem puts them into fields of their own.
 */
const MORE_PHONES: readonly (readonly [label: string, name: TextProperty])[] = [
  ["primary", "primaryPhone"],
  ["work", "secondBusinessPhone"],
  ["home", "secondHomePhone"],
  ["company", "companyPhone"],
  ["assistant", "assistantPhone"],
  ["callback", "callbackPhone"],
  ["car", "carPhone"],
  ["radio", "radioPhone"],
  ["other", "otherPhone"],
  ["pager", "pager"],
  ["work fax", "businessFax"],
  ["home fax", "homeFax"],
  ["fax", "otherFax"],
  ["ISDN", "isdnNumber"],
  ["telex", "telexNumber"],
  ["text phone", "textPhone"],
];

export function parseItem(kind: PstKind, found: FoundItem): ParsedItem {
  if (kind === "email") return parseEmailItem(found);
  return kind === "calendar" ? parseCalendarItem(found) : parseContactItem(found);
}

function parseEmailItem({ item, nodeId, folderPath }: FoundItem): Parsed<PstEmailRecord> {
  const subject = subjectOf(item);
  const submitted = item.time("submission");
  // Falls back to the sending time, so a mail that lacks only its creation date still has a date
  // in its uid.
  const created = item.time("creation") ?? submitted;
  // Programs that make archives of old mails often leave the mark of a draft on them.
  const isDraft = item.isUnsent && !submitted;
  // Sending comes before delivery, and delivery before creation: sent on the 3rd and delivered on
  // the 4th gives the 3rd.
  const ctime = sourceTimeOrEpoch(submitted ?? item.time("delivery") ?? created);
  const senderEmail = item.text("senderEmail");
  const internetMessageId = item.text("internetMessageId");
  const conversationId = item.text("conversationId");
  const conversationTopic = item.text("conversationTopic");
  // The subject goes in as it stands, without the placeholder for an empty one. Folder and node
  // are not among the primary parts, so the same mail found in two folders gets the same uid.
  const sourceUid = buildSourceUid(
    "email",
    [
      internetMessageId,
      conversationId,
      [senderEmail, subject, sourceTimeOrEpoch(created).toISOString()].join("|"),
    ],
    [nodeId, folderPath, subject],
  );
  // The placeholder is for display alone. buildThreadId gets the empty subject, so a mail without
  // conversation id, topic and subject falls back to its own uid instead of sharing a thread with
  // all others that have no subject.
  return {
    kind: "email",
    sourceUid,
    messageClass: item.text("messageClass"),
    subject: subject || NO_SUBJECT,
    ctime,
    // Nobody edits a mail that was sent. Outlook also notes when it was read, moved or exported.
    mtime: (isDraft && item.time("modification")) || ctime,
    originalFolderPath: folderPath,
    threadId: buildThreadId({ conversationId, conversationTopic, subject, sourceUid }),
    senderName: item.text("senderName"),
    senderEmail,
    to: splitAddressList(item.text("to")),
    cc: splitAddressList(item.text("cc")),
    bcc: splitAddressList(item.text("bcc")),
    internetMessageId,
    conversationTopic,
    ...(item.time("start") && { appointment: readAppointment(item) }),
    ...readBodies(item),
  };
}

function parseCalendarItem({ item, nodeId, folderPath }: FoundItem): Parsed<PstCalendarRecord> {
  const subject = subjectOf(item);
  const submitted = item.time("submission");
  const appointment = readAppointment(item);
  const { startTime, endTime, location } = appointment;
  // Unlike for a mail, creation comes before submission here, and the start of the appointment is
  // the last resort.
  const ctime = sourceTimeOrEpoch(item.time("creation") ?? submitted ?? startTime);
  // An appointment is known by subject, start and place; blank parts drop out, so "Standup" in
  // "Room 1" without a start becomes "Standup|Room 1". Only when all three are blank do node and
  // folder decide. changedDates stays empty until ArchiveStager has the attachments, as the
  // changed dates are found among them.
  return {
    kind: "calendar",
    sourceUid: buildSourceUid(
      "calendar",
      [subject, startTime?.toISOString() ?? "", location],
      [nodeId, folderPath, subject],
    ),
    messageClass: item.text("messageClass"),
    subject: subject || NO_SUBJECT,
    ctime,
    mtime: item.time("modification") ?? submitted ?? endTime ?? ctime,
    originalFolderPath: folderPath,
    ...appointment,
    requiredAttendees: item.text("requiredAttendees"),
    optionalAttendees: item.text("optionalAttendees"),
    changedDates: [],
    bodyText: readBody(item, "text") ?? "",
    isIncomplete: false,
  };
}

/**
 * The recurrence fields are read only when the item says that it repeats. A single appointment
 * gets empty texts there, even if the item still holds a pattern.
 */
function readAppointment(item: PstItem): PstAppointment {
  const repeats = item.flag("repeats") ?? false;
  return {
    startTime: item.time("start"),
    endTime: item.time("end"),
    location: item.text("location"),
    isAllDay: item.flag("allDay") ?? false,
    recurrence: repeats ? item.text("recurrence") : "",
    recurrenceTimeZone: repeats ? item.text("recurrenceTimeZone") : "",
    recurrenceEnd: repeats ? writeDay(item.time("recurrenceEnd")) : "",
  };
}

/** "2024-01-31". Days begin at the midnight of wherever they were entered. */
const writeDay = (time: Date | null): string =>
  time && time.getUTCFullYear() < NO_YEAR ? toDay(time).toISOString().slice(0, 10) : "";

/** It says only how it differs from the others of its series. */
export function parseChangedDate(item: PstItem, series: Parsed<PstCalendarRecord>): PstChangedDate {
  // Whole-day and subject come from the series when the item lacks them; an explicit false for
  // whole-day is kept, which || would lose. Times and location are not inherited: a missing time
  // stays null and a missing location stays empty.
  return {
    startTime: item.time("start"),
    endTime: item.time("end"),
    location: item.text("location"),
    isAllDay: item.flag("allDay") ?? series.isAllDay,
    subject: subjectOf(item) || series.subject,
  };
}

function parseContactItem({ item, nodeId, folderPath }: FoundItem): Parsed<PstContactRecord> {
  const ctime = sourceTimeOrEpoch(item.time("creation"));
  const displayName = item.text("displayName");
  const givenName = item.text("givenName");
  const surname = item.text("surname");
  const companyName = item.text("companyName");
  // Kept unfiltered until the record is built, because the uid takes the first slot as email1 even
  // when it is empty. Filtering earlier would move email2 into that place and change the uid.
  const emailAddresses = [item.text("email1"), item.text("email2"), item.text("email3")];
  const mobile = item.text("mobilePhone");
  const postalAddress = item.text("postalAddress");
  // The subject falls back from the display name to the full name and then to a placeholder, while
  // displayName itself stays as the item has it.
  return {
    kind: "contact",
    sourceUid: buildSourceUid(
      "contact",
      [emailAddresses[0]!, displayName, [givenName, surname, companyName, mobile].join("|")],
      [nodeId, folderPath, displayName],
    ),
    messageClass: item.text("messageClass"),
    subject: displayName || fullNameOf({ givenName, surname }) || "(unnamed contact)",
    ctime,
    mtime: item.time("modification") ?? ctime,
    originalFolderPath: folderPath,
    displayName,
    givenName,
    surname,
    companyName,
    title: item.text("title"),
    postalAddress,
    emailAddresses: emailAddresses.filter(Boolean),
    phones: { mobile, business: item.text("businessPhone"), home: item.text("homePhone") },
    isIncomplete: false,
    more: readMoreOfContact(item, postalAddress),
  };
}

function readMoreOfContact(item: PstItem, postalAddress: string): MoreOfContact {
  const addresses = [
    { value: item.text("workAddress"), label: "work" },
    { value: item.text("homeAddress"), label: "home" },
    { value: item.text("otherAddress"), label: "other" },
  ].filter(({ value }) => value);
  // postalAddress can itself be the work or home address, as its property list falls back to those
  // two. If it equals a labelled address, listing it again would double it; if it differs, it goes
  // first as "other". The texts must match exactly.
  const isNamed = !postalAddress || addresses.some(({ value }) => value === postalAddress);
  const webPages = [item.text("webPage"), item.text("businessWebPage"), item.text("personalWebPage")];
  return {
    phones: MORE_PHONES.map(([label, name]) => ({ value: item.text(name), label })).filter(
      ({ value }) => value,
    ),
    addresses: isNamed ? addresses : [{ value: postalAddress, label: "other" }, ...addresses],
    nickname: item.text("nickname"),
    birthday: writeDay(item.time("birthday") ?? item.time("birthdayElsewhere")),
    webPages: [...new Set(webPages.filter(Boolean))],
  };
}

export function fullNameOf({ givenName, surname }: Pick<PstContactRecord, "givenName" | "surname">): string {
  // Trimming removes the space that a missing half leaves: "Ann" and "" give "Ann", and two empty
  // names give "".
  return `${givenName} ${surname}`.trim();
}

/** The archive marks where the subject goes on after "RE:" and the like. */
export function subjectOf(item: PstItem): string {
  const subject = item.text("subject");
  return subject.startsWith("\u0001") ? subject.slice(2) : subject;
}

/**
 * Splits at semicolons only, since a name may hold a comma: "Lee, Bob; ; Dan;" gives "Lee, Bob"
 * and "Dan".
 */
export function splitAddressList(text: string): string[] {
  return text
    .split(";")
    .map((part) => part.trim())
    .filter(Boolean);
}

export function readBodies(item: PstItem): PstBodies & Pick<PstEmailRecord, "isIncomplete"> {
  const html = readBody(item, "html");
  const text = readBody(item, "text");
  // What is in HTML needs no other form.
  const rtf = html?.trim() ? "" : readBody(item, "rtf");
  // A body that can't be read is undefined, one that is absent is an empty text. The item counts
  // as incomplete only if a read failed and no form has any text: failed HTML beside the text "Hi"
  // is complete, failed HTML beside empty text and RTF is not. An item with three empty bodies is
  // complete too.
  const isIncomplete =
    [html, text, rtf].includes(undefined) && ![html, text, rtf].some((body) => body?.trim());
  return { bodyText: text ?? "", bodyHtml: html ?? "", bodyRtf: rtf ?? "", isIncomplete };
}

/** Nothing for a body in a damaged part of the archive, which must not cost the rest of the item. */
function readBody(item: PstItem, format: "text" | "html" | "rtf"): string | undefined {
  try {
    return item.readBody(format).replaceAll("\r\n", "\n");
  } catch {
    return undefined;
  }
}
