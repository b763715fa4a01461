/*
 * Counts the mails of an archive one by one, so that none has to be kept. A fresh accumulator
 * starts at zero, and each mail is handed to one counter per facet, which changes that facet in
 * place. Tallies and per-mail lists are kept raw here, because distinct counts and distributions
 * can't be told before the last mail. Mails that could not be parsed come in by a way of their
 * own, which returns a new object instead.
 */
import { extractExtension } from "../../../../shared/vocabulary/extract-extension.ts";
import { countUp, type Tally } from "../../../ai-conversations/tally.ts";
import type { EmailMessage } from "../conversion/email-message.ts";
import { splitSender } from "../conversion/split-sender.ts";
import { threadIdOf } from "../thread-id-of.ts";
import type {
  ContentStructureFacet,
  DataQualityFacet,
  HeadersFacet,
  MimeAttachmentsFacet,
  ParticipantsFacet,
  TemporalFacet,
  ThreadingFacet,
} from "./mbox-source-analysis.ts";

/** What has been counted so far, before it is summed up. */
export interface MboxAccumulator {
  emailCount: number;
  /**
   * Here and below, the types leave out the figures that are worked out only at the end.
   */
  readonly temporal: Omit<TemporalFacet, "dateSpanDays">;
  readonly threading: Pick<
    ThreadingFacet,
    "withInReplyTo" | "withReferences" | "withGmailThreadId" | "perEmailReferenceCounts"
  > & { readonly threadCounts: Tally };
  readonly participants: Pick<
    ParticipantsFacet,
    "byDomain" | "withCc" | "withBcc" | "perEmailRecipientCounts"
  > & { readonly senderCounts: Tally };
  readonly contentStructure: Omit<ContentStructureFacet, "bodySizeStats" | "subjectLengthStats">;
  readonly mimeAttachments: Omit<MimeAttachmentsFacet, "attachmentSizeStats">;
  readonly headers: Omit<HeadersFacet, "topXHeaders" | "mailerDistribution"> & {
    readonly xHeaderCounts: Tally;
    readonly mailerCounts: Tally;
  };
  /**
   * Not readonly, since `accumulateParseError` returns a new object that has to be stored here.
   */
  dataQuality: DataQualityFacet;
}

/**
 * A function and not a constant: counting changes these objects in place, so two archives must not
 * share them.
 */
export const createMboxAccumulator = (): MboxAccumulator => ({
  emailCount: 0,
  temporal: { emailsByYear: {}, emailsByMonth: {}, missingDateCount: 0, malformedDateCount: 0 },
  threading: {
    withInReplyTo: 0,
    withReferences: 0,
    withGmailThreadId: 0,
    threadCounts: {},
    perEmailReferenceCounts: [],
  },
  participants: { senderCounts: {}, byDomain: {}, withCc: 0, withBcc: 0, perEmailRecipientCounts: [] },
  contentStructure: {
    topLevelContentTypes: {},
    mimePartTypes: {},
    transferEncodings: {},
    charsets: {},
    perEmailBodySizes: [],
    perEmailSubjectLengths: [],
    withHtmlContent: 0,
    withTextContent: 0,
    withBothContentTypes: 0,
  },
  mimeAttachments: {
    emailsWithAttachments: 0,
    totalAttachmentCount: 0,
    byMimeType: {},
    byExtension: {},
    totalAttachmentBytes: 0,
    perAttachmentSizes: [],
    withInlineAttachments: 0,
  },
  headers: {
    mailingListCount: 0,
    withListId: 0,
    withReplyTo: 0,
    xHeaderCounts: {},
    withDkim: 0,
    withSpf: 0,
    mailerCounts: {},
    withPriority: 0,
  },
  dataQuality: {
    missingDateCount: 0,
    malformedDateCount: 0,
    missingSubjectCount: 0,
    missingFromCount: 0,
    missingMessageIdCount: 0,
    emptyBodyCount: 0,
    parseErrorCount: 0,
    nonUtf8CharsetCount: 0,
    nonUtf8Charsets: {},
  },
});

/** Adds a mail to what has been counted, in place. */
export function accumulateMboxEmail(accumulator: MboxAccumulator, email: EmailMessage): MboxAccumulator {
  accumulator.emailCount += 1;
  countDate(accumulator, email);
  countThread(accumulator.threading, email);
  countParticipants(accumulator.participants, email);
  countContent(accumulator.contentStructure, email);
  countAttachments(accumulator.mimeAttachments, email);
  countHeaders(accumulator.headers, email);
  countFlaws(accumulator.dataQuality, email);
  // The same object that came in, which lets the function serve as the step of a `reduce`.
  return accumulator;
}

/**
 * Leaves its argument unchanged, so the result has to be stored. The number of mails does not go
 * up.
 */
export function accumulateParseError(dataQuality: DataQualityFacet): DataQualityFacet {
  return { ...dataQuality, parseErrorCount: dataQuality.parseErrorCount + 1 };
}

/**
 * Flaws go into two facets, which keeps their counts equal. A mail with a flawed date is in no
 * year or month.
 */
function countDate({ temporal, dataQuality }: MboxAccumulator, { date }: EmailMessage): void {
  const time = date ? new Date(date) : undefined;
  // Null or empty is missing. A text that `Date` can't read, such as "never", is malformed.
  const flaw = !time ? "missingDateCount" : Number.isNaN(time.getTime()) ? "malformedDateCount" : undefined;
  if (!time || flaw) {
    temporal[flaw!] += 1;
    dataQuality[flaw!] += 1;
    return;
  }
  // Throws on an invalid date, so the flawed ones must have left before.
  const text = time.toISOString();
  const year = String(time.getUTCFullYear());
  countUp(temporal.emailsByYear, year);
  // Months count from 0, hence the 1. All is in UTC: 2023-12-31T23:30-02:00 falls into "2024-01".
  countUp(temporal.emailsByMonth, `${year}-${String(time.getUTCMonth() + 1).padStart(2, "0")}`);
  if (!temporal.earliestDate || text < temporal.earliestDate) temporal.earliestDate = text;
  if (!temporal.latestDate || text > temporal.latestDate) temporal.latestDate = text;
}

function countThread(threading: MboxAccumulator["threading"], email: EmailMessage): void {
  if (email.inReplyTo) threading.withInReplyTo += 1;
  if (email.references.length > 0) threading.withReferences += 1;
  if (has(email, "x-gm-thrid")) threading.withGmailThreadId += 1;
  countUp(threading.threadCounts, threadIdOf(email));
  // Mails without references add a 0, so that the list has one entry for each mail.
  threading.perEmailReferenceCounts.push(email.references.length);
}

function countParticipants(participants: MboxAccumulator["participants"], email: EmailMessage): void {
  const { from, to, cc, bcc } = email;
  const address = splitSender(from).address.toLowerCase();
  countUp(participants.senderCounts, address);
  // What follows the last @, or undefined where the address has none.
  countUp(participants.byDomain, /@([^@\s]+)$/.exec(address)?.[1]);
  // Someone named in both To and Cc counts twice.
  participants.perEmailRecipientCounts.push(to.length + cc.length + bcc.length);
  if (cc.length > 0) participants.withCc += 1;
  if (bcc.length > 0) participants.withBcc += 1;
}

function countContent(content: MboxAccumulator["contentStructure"], email: EmailMessage): void {
  const { contentType, textContent, htmlContent, subject } = email;
  // `||` rather than `??`, as the type may be an empty text.
  const type = contentType.toLowerCase() || "unknown";
  const isMultipart = type.startsWith("multipart/");
  countUp(content.topLevelContentTypes, type);
  // Parts are inferred from the bodies the mail has, so each kind counts at most once a mail.
  // Mails that are not multipart add nothing.
  if (isMultipart && textContent) countUp(content.mimePartTypes, "text/plain");
  if (isMultipart && htmlContent) countUp(content.mimePartTypes, "text/html");
  const encoding = first(email, "content-transfer-encoding");
  countUp(content.transferEncodings, encoding?.toLowerCase() || "none");
  countUp(content.charsets, charsetOf(email) ?? "unknown");
  // Length in UTF-16 units, not bytes. "four" and "<p>" make 4 + 3 = 7, and a mail without a body
  // adds 0.
  content.perEmailBodySizes.push((textContent?.length ?? 0) + (htmlContent?.length ?? 0));
  content.perEmailSubjectLengths.push(subject.length);
  if (htmlContent) content.withHtmlContent += 1;
  if (textContent) content.withTextContent += 1;
  if (htmlContent && textContent) content.withBothContentTypes += 1;
}

function countAttachments(facet: MboxAccumulator["mimeAttachments"], { attachments }: EmailMessage): void {
  // Nothing is added for such mails, so the sizes describe attachments and not mails.
  if (attachments.length === 0) return;
  facet.emailsWithAttachments += 1;
  facet.totalAttachmentCount += attachments.length;
  // One content id is enough, and the mail counts once however many of its attachments have one.
  if (attachments.some(({ contentId }) => contentId)) facet.withInlineAttachments += 1;
  for (const { contentType, filename, size } of attachments) {
    countUp(facet.byMimeType, contentType.toLowerCase() || "unknown");
    countUp(facet.byExtension, extractExtension(filename) ?? "none");
    facet.totalAttachmentBytes += size;
    facet.perAttachmentSizes.push(size);
  }
}

function countHeaders(headers: MboxAccumulator["headers"], email: EmailMessage): void {
  const hasListId = has(email, "list-id");
  // A mail with both headers is still one mailing list mail.
  if (hasListId || has(email, "list-unsubscribe")) headers.mailingListCount += 1;
  if (hasListId) headers.withListId += 1;
  if (has(email, "reply-to")) headers.withReplyTo += 1;
  if (has(email, "dkim-signature")) headers.withDkim += 1;
  // The header may occur several times, so all its values are searched. Any outcome counts,
  // `spf=fail` as well.
  if (email.headers["authentication-results"]?.some((value) => /spf=/i.test(value))) headers.withSpf += 1;
  if (has(email, "x-priority")) headers.withPriority += 1;
  // An empty `x-mailer` also gives way to `user-agent`.
  countUp(headers.mailerCounts, first(email, "x-mailer") || first(email, "user-agent"));
  for (const name of Object.keys(email.headers)) {
    // Counts mails, not values: `x-a` with two values adds 1.
    if (name.startsWith("x-")) countUp(headers.xHeaderCounts, name);
  }
}

/**
 * Flawed dates are not looked at here, since `countDate` has already counted them.
 */
function countFlaws(quality: DataQualityFacet, email: EmailMessage): void {
  const { subject, from, messageId, textContent, htmlContent } = email;
  if (!subject) quality.missingSubjectCount += 1;
  if (!from) quality.missingFromCount += 1;
  if (!messageId) quality.missingMessageIdCount += 1;
  if (!textContent && !htmlContent) quality.emptyBodyCount += 1;
  const charset = charsetOf(email);
  // A mail that names no charset is not held against the archive. Any other name counts, even
  // `us-ascii`.
  if (!charset || charset === "utf-8" || charset === "utf8") return;
  quality.nonUtf8CharsetCount += 1;
  countUp(quality.nonUtf8Charsets, charset);
}

/**
 * Names are looked up as they are, so the keys of `headers` have to be in lower case.
 */
const first = ({ headers }: EmailMessage, name: string): string | undefined => headers[name]?.[0];
/**
 * A header with an empty value is there too.
 */
const has = (email: EmailMessage, name: string): boolean => first(email, name) !== undefined;

/**
 * Reads the mail's own header only, not those of its parts. `text/html; charset="UTF-8"` gives
 * `utf-8`.
 */
function charsetOf(email: EmailMessage): string | undefined {
  return /charset\s*=\s*"?([^\s";]+)/i.exec(first(email, "content-type") ?? "")?.[1]?.toLowerCase();
}
