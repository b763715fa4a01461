/*
 * Declares how the notes, tags and resources of an Evernote export are compared with the vault. An
 * analysis with nothing but quality data gets no grade, so the paths given to takeAnalysisWith
 * should keep matching those the categories read. Resources prefer the distinct count and fall
 * back to the total.
 */
import { defineNativeEvaluator } from "../define-native-evaluator.ts";
import { category, evaluatorOf } from "./category.ts";
import { countsOf, firstOf } from "./count-rules.ts";
import { takeAnalysisWith } from "./find-source.ts";
import { warnOf } from "./warn-of.ts";

export const EVERNOTE_EVALUATOR = defineNativeEvaluator({
  ...evaluatorOf("evernote"),
  displayName: "Evernote",
  summary: "Compares the notes of an export with those in the vault.",
  sourceInventoryUnavailableCode: "EVERNOTE_SOURCE_INVENTORY_UNAVAILABLE",
  sourceInventoryUnavailableMessage:
    "The Evernote evaluator needs source counts for notes, tags, and resources.",
  findSource: takeAnalysisWith(["totalNotes", "tags.uniqueTagCount", "resources.totalCount"]),
  categories: [
    category("notes", "Notes", "notes", firstOf("totalNotes"), "notes"),
    category("tags", "Tags", "different tags", firstOf("tags.uniqueTagCount"), "tags"),
    category(
      "resources",
      "Attachments",
      "resources",
      firstOf("resources.distinctCount", "resources.totalCount"),
      "resourceLike",
    ),
  ],
  caveats: (analysis) => {
    const count = countsOf(analysis);
    const errors = warnOf("EVERNOTE_VALIDATION_ERRORS", "Evernote source validation reported errors.", {
      validationErrors: count("dataQuality.validationErrors.total"),
    });
    // Errors hide the warnings: 2 errors and 5 warnings tell of the errors alone, while 0 and 5
    // tell of the warnings, as informational. This relies on warnOf returning an empty list for a
    // count of 0.
    if (errors.length > 0) return errors;
    return warnOf(
      "EVERNOTE_VALIDATION_WARNINGS",
      "Evernote source validation reported warnings.",
      { validationWarnings: count("dataQuality.validationWarnings") },
      "informational",
    );
  },
});
