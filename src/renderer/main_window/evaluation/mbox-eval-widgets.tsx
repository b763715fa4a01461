import { SourceReport } from "./source-report.tsx";

/** A mail archive. */
export default function MboxEvalWidgets() {
  return (
    <SourceReport
      total="totalEmails"
      arriveAs="Email"
      flaws={[
        ["dataQuality.parseErrorCount", "message is damaged", "messages are damaged"],
        ["dataQuality.missingDateCount", "message has no date", "messages have no date"],
        [
          "dataQuality.malformedDateCount",
          "message has a date that can’t be read",
          "messages have a date that can’t be read",
        ],
        ["dataQuality.missingFromCount", "message has no sender", "messages have no sender"],
      ]}
      span={["temporal.earliestDate", "temporal.latestDate"]}
      growth={["Messages", "temporal.emailsByMonth"]}
      facts={[
        ["Threads", "threading.uniqueThreadIds"],
        ["Senders", "participants.uniqueSenderCount"],
        ["Attachments", "mimeAttachments.totalAttachmentCount"],
        ["Size of the attachments", "mimeAttachments.totalAttachmentBytes", "bytes"],
        ["From mailing lists", "headers.mailingListCount"],
      ]}
      rankings={[
        ["Who wrote most", "participants.topSenders"],
        ["Attachments by type", "mimeAttachments.byExtension"],
      ]}
    />
  );
}
