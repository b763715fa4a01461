/*
 * Describes a mail import to SourceReport, which compares the messages counted in the archive with
 * the Email blocks that came of them, taking the copies into account.
 */
import { SourceReport } from "./source-report.tsx";

/** A mail archive. */
export default function MboxEvalWidgets() {
  // If `copies.emailCount` holds no number, the duplicates that the report's `fidelity` resolved
  // are taken instead. Damaged messages are told as a flaw but not added to the total, since
  // `unread` isn't given.
  return (
    <SourceReport
      total="totalEmails"
      copies="copies.emailCount"
      arrived="blocksByEntityType.Email"
      flaws={[["dataQuality.parseErrorCount", "message is damaged", "messages are damaged"]]}
      span={["temporal.earliestDate", "temporal.latestDate"]}
      growth={["Messages", "temporal.emailsByMonth"]}
      facts={[
        ["Threads", "threading.uniqueThreadIds"],
        ["Senders", "participants.uniqueSenderCount"],
        ["Attachments", "mimeAttachments.totalAttachmentCount"],
        ["Size of the attachments", "mimeAttachments.totalAttachmentBytes", "bytes"],
        ["From mailing lists", "headers.mailingListCount"],
        ["Without a date", "dataQuality.missingDateCount"],
        ["With a damaged date", "dataQuality.malformedDateCount"],
        ["Without a sender", "dataQuality.missingFromCount"],
      ]}
      rankings={[
        ["Who wrote most", "participants.topSenders", { of: "participants.uniqueSenderCount" }],
        ["Attachments by type", "mimeAttachments.byExtension"],
      ]}
    />
  );
}
