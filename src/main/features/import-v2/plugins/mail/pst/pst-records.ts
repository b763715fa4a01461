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
}

/** Of a series of appointments, a single date that differs from the others. */
export interface PstChangedDate {
  readonly startTime: Date | null;
  readonly isAllDay: boolean;
  readonly subject: string;
}

/** Its body stays in the archive. */
export interface PstCalendarRecord extends AnyPstRecord {
  readonly kind: "calendar";
  readonly startTime: Date | null;
  readonly endTime: Date | null;
  /** It takes whole days, from and to the midnights of wherever it was entered. */
  readonly isAllDay: boolean;
  readonly location: string;
  readonly requiredAttendees: string;
  readonly optionalAttendees: string;
  /** How it comes again, as Outlook words it, and the time zone in which that holds. Both are empty if it doesn't. */
  readonly recurrence: string;
  readonly recurrenceTimeZone: string;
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
}

export type PstRecord = PstEmailRecord | PstCalendarRecord | PstContactRecord;
export type PstKind = PstRecord["kind"];
