/** An attachment that waits in the import's temporary folder. */
export interface PstAttachmentFile {
  readonly sourcePath: string;
  readonly originalName: string;
  readonly sizeBytes: number;
  readonly sha256: string;
  readonly mimeType: string | undefined;
  readonly creationTime: Date | null;
  readonly modificationTime: Date | null;
}

interface AnyPstRecord {
  readonly sourceUid: string;
  readonly messageClass: string;
  /** What the item is shown as, never empty. */
  readonly subject: string;
  readonly ctime: Date;
  readonly mtime: Date;
  /** The names of the folders that it lies in, joined with "/". */
  readonly originalFolderPath: string;
  readonly attachments: readonly PstAttachmentFile[];
  /** Of all that was attached, also of what is no file. */
  readonly digests: readonly string[];
  /** Its body or attachments lie in damaged parts of the archive. */
  readonly isIncomplete: boolean;
}

export interface PstBodies {
  readonly bodyText: string;
  readonly bodyHtml: string;
  readonly bodyRtf: string;
}

/** When and where people meet. */
export interface PstAppointment {
  readonly startTime: Date | null;
  readonly endTime: Date | null;
  readonly location: string;
  /** It takes whole days, from and to the midnights of wherever it was entered. */
  readonly isAllDay: boolean;
  /** How it comes again, as Outlook words it, and the time zone in which that holds. Both are empty if it doesn't. */
  readonly recurrence: string;
  readonly recurrenceTimeZone: string;
  /** On which day it comes for the last time, such as "2024-01-31". Empty if it has no end. */
  readonly recurrenceEnd: string;
}

export interface PstEmailRecord extends AnyPstRecord, PstBodies {
  readonly kind: "email";
  readonly threadId: string;
  readonly senderName: string;
  readonly senderEmail: string;
  readonly to: readonly string[];
  readonly cc: readonly string[];
  readonly bcc: readonly string[];
  readonly internetMessageId: string;
  readonly conversationTopic: string;
  /** To which it invites, or which it accepts, declines or cancels. */
  readonly appointment?: PstAppointment;
}

/** Of a series of appointments, a single date that differs from the others. */
export interface PstChangedDate {
  readonly startTime: Date | null;
  readonly endTime: Date | null;
  readonly location: string;
  readonly isAllDay: boolean;
  readonly subject: string;
}

/** Its body stays in the archive. */
export interface PstCalendarRecord extends AnyPstRecord, PstAppointment {
  readonly kind: "calendar";
  readonly requiredAttendees: string;
  readonly optionalAttendees: string;
  readonly changedDates: readonly PstChangedDate[];
  readonly bodyText: string;
}

/** Its notes stay in the archive. */
export interface PstContactRecord extends AnyPstRecord {
  readonly kind: "contact";
  readonly displayName: string;
  readonly givenName: string;
  readonly surname: string;
  readonly companyName: string;
  readonly title: string;
  readonly postalAddress: string;
  readonly emailAddresses: readonly string[];
  readonly phones: { readonly mobile: string; readonly business: string; readonly home: string };
  readonly more: MoreOfContact;
}

/** What a contact says besides that by which it is told from others. */
export interface MoreOfContact {
  /** Besides the three above. */
  readonly phones: readonly LabelledText[];
  readonly addresses: readonly LabelledText[];
  readonly nickname: string;
  /** Such as "1970-01-31". */
  readonly birthday: string;
  readonly webPages: readonly string[];
}

interface LabelledText {
  readonly value: string;
  readonly label: string;
}

export type PstRecord = PstEmailRecord | PstCalendarRecord | PstContactRecord;
export type PstKind = PstRecord["kind"];
