/*
 * Describes an Outlook import, whose entries are of three kinds, to SourceReport.
 */
import { SourceReport } from "./source-report.tsx";

/** The mails, appointments and contacts of an Outlook archive. */
export default function OutlookEvalWidgets() {
  // The paths are summed: 5 mails, 2 appointments and 1 contact make 8 items, and 1 unread makes
  // 9.
  return (
    <SourceReport
      entries={["item", "items"]}
      total={["items.emails", "items.calendarEvents", "items.contacts"]}
      copies={["copies.emails", "copies.calendarEvents", "copies.contacts"]}
      unread="dataQuality.parseErrors"
      arrived={["blocksByEntityType.Email", "blocksByEntityType.Event", "blocksByEntityType.Contact"]}
    />
  );
}
