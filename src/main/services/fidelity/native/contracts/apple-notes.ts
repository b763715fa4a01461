/*
 * Declares how an import of Apple Notes is judged: four required categories, each pairing a count
 * from the importer's analysis with a counter of the vault, and one caveat about trouble during
 * the import. The paths given to firstOf are tried in order, so stats.totalNotes matters only when
 * notesProcessed holds no count. If none of a category's paths holds one, its source count is
 * null, which means unknown rather than none.
 */
import { defineNativeEvaluator } from "../define-native-evaluator.ts";
import { category, evaluatorOf } from "./category.ts";
import { countsOf, firstOf } from "./count-rules.ts";
import { warnOf } from "./warn-of.ts";

export const APPLE_NOTES_EVALUATOR = defineNativeEvaluator({
  ...evaluatorOf("apple-notes"),
  summary: "Compares the database of Notes with the notes in the vault.",
  sourceInventoryUnavailableCode: "APPLE_NOTES_SOURCE_INVENTORY_UNAVAILABLE",
  sourceInventoryUnavailableMessage:
    "The Apple Notes evaluator needs source counts for notes, folders, attachments, and tables.",
  categories: [
    category(
      "notes",
      "Notes",
      "notes",
      firstOf("notesProcessed", "stats.totalNotes", "notes.totalCount"),
      "notes",
    ),
    category(
      "folders",
      "Folders",
      "folders and accounts",
      firstOf("foldersProcessed", "stats.totalFolders", "folders.totalCount"),
      "folders",
    ),
    category(
      "attachments",
      "Attachments",
      "embedded files and media",
      firstOf("attachmentsProcessed", "stats.totalAttachments", "attachments.totalCount"),
      "resourceLike",
    ),
    category("tables", "Tables", "tables", firstOf("tablesProcessed", "structures.tables"), "tables"),
  ],
  // Unlike in the categories, a missing counter reads as 0 here, so an importer that doesn't
  // report fallbacks isn't taken to have used some.
  caveats: (analysis) => {
    const count = countsOf(analysis);
    return warnOf(
      "APPLE_NOTES_IMPORT_WARNINGS",
      "The Apple Notes importer reported decode fallbacks, attachment copy failures, or import errors.",
      {
        filesFailed: count("filesFailed"),
        fallbacksUsed: count("fallbacksUsed"),
        failedDecodes: count("decodeStats.failedDecodes"),
        errorsEncountered: count("errorsEncountered"),
      },
    );
  },
});
