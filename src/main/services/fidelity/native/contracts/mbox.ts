import type { PlainRecord } from "../../../../../../shared/values.ts";
import { defineNativeEvaluator } from "../define-native-evaluator.ts";
import { category, evaluatorOf } from "./category.ts";
import { type CountRule, countSound, countsOf, eachOnce, firstOf } from "./count-rules.ts";
import { warnOf } from "./warn-of.ts";

const EMAILS = eachOnce(firstOf("totalEmails", "messages.totalCount"), "copies.emailCount");
const ATTACHMENTS = eachOnce(
  firstOf("mimeAttachments.totalAttachmentCount", "attachments.totalCount"),
  "copies.attachmentCount",
);

function countDateFaults(analysis: PlainRecord) {
  const count = countsOf(analysis);
  return {
    missingDates: count("temporal.missingDateCount", "dataQuality.missingDateCount"),
    malformedDates: count("temporal.malformedDateCount", "dataQuality.malformedDateCount"),
  };
}

function countHeaderFaults(analysis: PlainRecord) {
  const count = countsOf(analysis);
  return {
    missingSubject: count("dataQuality.missingSubjectCount"),
    missingFrom: count("dataQuality.missingFromCount"),
    missingMessageId: count("dataQuality.missingMessageIdCount"),
  };
}

const DATED: CountRule = {
  sourcePaths: [
    "totalEmails",
    "temporal.missingDateCount",
    "temporal.malformedDateCount",
    "dataQuality.missingDateCount",
    "dataQuality.malformedDateCount",
  ],
  sourceCount: (analysis) =>
    countSound(EMAILS.sourceCount(analysis), ...Object.values(countDateFaults(analysis))),
};

const COMPLETE: CountRule = {
  sourcePaths: [
    "totalEmails",
    "dataQuality.missingSubjectCount",
    "dataQuality.missingFromCount",
    "dataQuality.missingMessageIdCount",
  ],
  sourceCount: (analysis) =>
    countSound(EMAILS.sourceCount(analysis), ...Object.values(countHeaderFaults(analysis))),
};

export const MBOX_EVALUATOR = defineNativeEvaluator({
  ...evaluatorOf("mbox"),
  summary: "Compares the mails of an archive with those in the vault.",
  sourceInventoryUnavailableCode: "MBOX_SOURCE_INVENTORY_UNAVAILABLE",
  sourceInventoryUnavailableMessage:
    "The MBOX evaluator needs source counts for emails, attachments, participants, threads, dates, and header envelopes.",
  categories: [
    category("emails", "Emails", "messages", EMAILS, "emails"),
    category("attachments", "Attachments", "attached MIME parts", ATTACHMENTS, "resourceLike"),
    category(
      "participants",
      "Participants",
      "different senders",
      firstOf("participants.uniqueSenderCount", "participants.totalCount"),
      "participants",
    ),
    category(
      "threads",
      "Threads",
      "threads",
      firstOf("threading.uniqueThreadIds", "threading.threadCount"),
      "threads",
    ),
    category("dates", "Date Headers", "messages with a usable date", DATED, "emailDates"),
    category("headers", "Header Envelopes", "messages with all headers", COMPLETE, "emailHeaders"),
  ],
  caveats: (analysis) => [
    ...warnOf("MBOX_PARSE_ERRORS", "The MBOX parser reported messages that failed MIME parsing.", {
      parseErrors: countsOf(analysis)("dataQuality.parseErrorCount"),
    }),
    ...warnOf(
      "MBOX_DATE_HEADER_WARNINGS",
      "Some MBOX messages had missing or malformed Date headers.",
      countDateFaults(analysis),
    ),
    ...warnOf(
      "MBOX_REQUIRED_HEADER_WARNINGS",
      "Some MBOX messages were missing core envelope headers.",
      countHeaderFaults(analysis),
    ),
  ],
});
