import type { PlainRecord } from "../../../../../../shared/values.ts";
import { defineNativeEvaluator } from "../define-native-evaluator.ts";
import type { NativeSource } from "../native-evaluator-definition.ts";
import { readCountAt, readFirstCount, readRecordField } from "../source-counts.ts";
import { category, evaluatorOf } from "./category.ts";
import { countsOf, eachOnce, firstOf } from "./count-rules.ts";
import { warnOf } from "./warn-of.ts";

const RUN_COUNTERS = ["emailsProcessed", "attachmentsExtracted", "contactsProcessed", "calendarProcessed"];

/** Without an analysis, what the importer counted while it ran is put in its place. */
function findPstSource(reported: PlainRecord): NativeSource | null {
  if (readRecordField(reported, "items") ?? readRecordField(reported, "resources")) {
    return { analysis: reported, provenance: "plugin_source_analysis" };
  }
  if (readFirstCount(reported, RUN_COUNTERS) === null) return null;
  const { emailsProcessed, contactsProcessed, calendarProcessed, attachmentsExtracted } = reported;
  const items = { emails: emailsProcessed, contacts: contactsProcessed, calendarEvents: calendarProcessed };
  const dataQuality = { skipped: reported.skippedCount, parseErrors: reported.parseErrors };
  const analysis = { items, resources: { attachments: attachmentsExtracted }, dataQuality };
  return { analysis, provenance: "plugin_self_report" };
}

const ITEM_COUNTS = ["items.emails", "items.contacts", "items.calendarEvents"];

/** An archive of notes, or one that is damaged all over. */
function isNothingImported(analysis: PlainRecord): boolean {
  const count = countsOf(analysis);
  const leftOut = count("dataQuality.skipped") + count("dataQuality.missing");
  return leftOut > 0 && ITEM_COUNTS.every((path) => readCountAt(analysis, path) === 0);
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
    category("emails", "Emails", "messages", eachOnce(firstOf("items.emails"), "copies.emails"), "emails"),
    category(
      "attachments",
      "Attachments",
      "files of messages",
      eachOnce(firstOf("resources.attachments"), "copies.attachments"),
      "attachments",
    ),
    category(
      "contacts",
      "Contacts",
      "contacts",
      eachOnce(firstOf("items.contacts"), "copies.contacts"),
      "contacts",
    ),
    category(
      "calendarEvents",
      "Calendar Events",
      "appointments",
      eachOnce(firstOf("items.calendarEvents"), "copies.calendarEvents"),
      "calendarEvents",
    ),
  ],
  isNothingImported,
  caveats: (analysis) => {
    const count = countsOf(analysis);
    return warnOf("PST_PARSE_OR_SKIP_WARNINGS", "The PST parser reported skipped or failed source items.", {
      skipped: count("dataQuality.skipped"),
      parseErrors: count("dataQuality.parseErrors"),
    });
  },
});
