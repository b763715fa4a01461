/*
 * Counts small made-up mails into analyses and checks the figures, first of one archive, then of
 * two merged. The helpers run the real path from an empty accumulator over each mail to the
 * finished analysis. The expected numbers can be added up by hand from the mails below.
 */
import { expect, it } from "vitest";
import type { EmailMessage } from "../conversion/email-message.ts";
import { finalizeMboxAnalysis } from "./finalize-mbox-analysis.ts";
import { accumulateMboxEmail, createMboxAccumulator } from "./mbox-accumulator.ts";
import { mergeMboxAnalyses } from "./merge-mbox-analyses.ts";

/**
 * A mail with nothing in it, so that each case names only the fields it is about.
 */
const email = (fields: Partial<EmailMessage>): EmailMessage => ({
  id: "1",
  date: null,
  from: "",
  to: [],
  cc: [],
  bcc: [],
  subject: "",
  contentType: "text/plain",
  textContent: null,
  htmlContent: null,
  size: 0,
  flags: [],
  labels: [],
  headers: {},
  hasAttachments: false,
  attachments: [],
  returnPath: "",
  messageId: "",
  inReplyTo: null,
  references: [],
  sourceByteRange: { status: "ineligible-unknown", globalOrdinal: 0, reason: "" },
  ...fields,
});

/**
 * Starts from a new accumulator on each call, so the archives don't add to each other.
 */
const analyse = (emails: readonly Partial<EmailMessage>[], fileName = "a.mbox") =>
  finalizeMboxAnalysis(
    emails.reduce((sums, fields) => accumulateMboxEmail(sums, email(fields)), createMboxAccumulator()),
    { fileName, fileSizeBytes: 10, format: "standard" },
  );

const file = { filename: "a.PDF", contentType: "application/pdf", contentHash: "", contentId: null };

/**
 * One full mail, one whose date can't be read, and one that is empty and so shows what counts as
 * missing.
 */
const FIRST = analyse([
  {
    date: "2024-01-01T00:00:00.000Z",
    from: "Ann <Ann@X.org>",
    to: ["b@x.org"],
    cc: ["c@x.org"],
    contentType: "multipart/mixed",
    textContent: "four",
    htmlContent: "<p>",
    subject: "Hi",
    headers: { "x-a": ["1", "2"], "list-id": ["l"], "content-type": ["m; charset=ISO-8859-1"] },
    hasAttachments: true,
    attachments: [
      { ...file, size: 3, contentId: "<1>" },
      { ...file, size: 1 },
    ],
  },
  { date: "never", from: "ann@x.org", references: ["<1>"], headers: { "x-gm-thrid": ["7"] } },
  {},
]);
/**
 * Its date is 30.5 days after the first one of the other archive, which the merged span gives as
 * 31.
 */
const SECOND = analyse([{ id: "2", date: "2024-01-31T12:00:00.000Z", from: "bob@y.org" }], "b.mbox");

it("describes an archive", () => {
  // Ann's two spellings make one sender with 2 mails. The largest body is 4 + 3 = 7 long, and
  // `x-a` counts once despite its two values.
  expect(FIRST).toMatchObject({
    totalEmails: 3,
    temporal: { emailsByMonth: { "2024-01": 1 }, missingDateCount: 1, malformedDateCount: 1 },
    threading: { uniqueThreadIds: 2, threadSizeDistribution: { "1-10": 2 }, withGmailThreadId: 1 },
    participants: {
      uniqueSenderCount: 1,
      topSenders: { "ann@x.org": 2 },
      byDomain: { "x.org": 2 },
      withCc: 1,
    },
    contentStructure: { mimePartTypes: { "text/plain": 1, "text/html": 1 }, bodySizeStats: { max: 7 } },
    mimeAttachments: { totalAttachmentCount: 2, byExtension: { pdf: 2 }, withInlineAttachments: 1 },
    headers: { mailingListCount: 1, topXHeaders: { "x-a": 1, "x-gm-thrid": 1 } },
    dataQuality: { missingDateCount: 1, emptyBodyCount: 2, nonUtf8Charsets: { "iso-8859-1": 1 } },
  });
});

it("describes several archives as one", () => {
  // `toBe` asks for the very same object: a single analysis is handed back and not rebuilt.
  expect(mergeMboxAnalyses([FIRST])).toBe(FIRST);
  const merged = mergeMboxAnalyses([FIRST, SECOND]);
  // Lists are joined in the order of the archives, [0, 1, 0] and [0]. Subjects are 2, 0, 0 and 0
  // long, hence the average of 0.5.
  expect(merged).toMatchObject({
    totalEmails: 4,
    export: { fileCount: 2, totalFileSizeBytes: 20, fileName: "a.mbox, b.mbox" },
    temporal: { earliestDate: "2024-01-01T00:00:00.000Z", dateSpanDays: 31 },
    threading: { uniqueThreadIds: 3, perEmailReferenceCounts: [0, 1, 0, 0] },
    participants: { uniqueSenderCount: 2, uniqueDomainCount: 2 },
    contentStructure: { subjectLengthStats: { max: 2, avg: 0.5 } },
    mimeAttachments: { perAttachmentSizes: [3, 1], totalAttachmentBytes: 4 },
  });
  // `toEqual`, because `toMatchObject` would let further months pass.
  expect(merged.temporal.emailsByMonth).toEqual({ "2024-01": 2 });
});
