import type { PlainRecord } from "../../../../libs/parse-record.ts";
import { defineNativeEvaluator } from "../define-native-evaluator.ts";
import type { NativeSource } from "../native-evaluator-definition.ts";
import { readFirstCount, readRecordField } from "../source-counts.ts";
import { category, evaluatorOf } from "./category.ts";
import { countsOf, firstOf } from "./count-rules.ts";
import { warnOf } from "./warn-of.ts";

const RUN_COUNTERS = ["emailsProcessed", "attachmentsExtracted", "contactsProcessed", "calendarProcessed"];

/** Without an analysis, what the importer counted while it ran is put in its place. */
function findPstSource(reported: PlainRecord): NativeSource | null {
  if (readRecordField(reported, "items") ?? readRecordField(reported, "resources")) {
    return { analysis: reported, provenance: "plugin_source_analysis" };
  }
  if (readFirstCount(reported, RUN_COUNTERS) === null) return null;
  const { emailsProcessed, contactsProcessed, calendarProcessed, attachmentsExtracted } = reported;
  const items = {
    emails: emailsProcessed,
    contacts: contactsProcessed,
    calendarEvents: calendarProcessed,
  };
  const dataQuality = { skipped: reported.skippedCount, parseErrors: reported.parseErrors };
  const analysis = { items, resources: { attachments: attachmentsExtracted }, dataQuality };
  return { analysis, provenance: "plugin_self_report" };
}

export const OUTLOOK_PST_EVALUATOR = defineNativeEvaluator({
  ...evaluatorOf("outlook-pst"),
  displayName: "PST",
  categoryPrefix: "pst",
  summary: "Compares the items of a mailbox with those in the vault.",
  sourceInventoryUnavailableCode: "PST_SOURCE_INVENTORY_UNAVAILABLE",
  sourceInventoryUnavailableMessage:
    "The PST evaluator needs source counts for emails, attachments, contacts, and calendar events.",
  findSource: findPstSource,
  categories: [
    category("emails", "Emails", "messages", firstOf("items.emails"), "emails"),
    category(
      "attachments",
      "Attachments",
      "files of messages",
      firstOf("resources.attachments"),
      "attachments",
    ),
    category("contacts", "Contacts", "contacts", firstOf("items.contacts"), "contacts"),
    category(
      "calendarEvents",
      "Calendar Events",
      "appointments",
      firstOf("items.calendarEvents"),
      "calendarEvents",
    ),
  ],
  caveats: (analysis) => {
    const count = countsOf(analysis);
    return warnOf("PST_PARSE_OR_SKIP_WARNINGS", "The PST parser reported skipped or failed source items.", {
      skipped: count("dataQuality.skipped"),
      parseErrors: count("dataQuality.parseErrors"),
    });
  },
});
