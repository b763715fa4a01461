/*
 * Declares how a browser's bookmarks are compared with the vault: five required categories and one
 * caveat about files that couldn't be read in full. Folders, bookmarks and addresses each have a
 * second path to fall back on when the first holds no count. Saved dates and hierarchy have a
 * single path, so without it their source count stays null.
 */
import { defineNativeEvaluator } from "../define-native-evaluator.ts";
import { category, evaluatorOf } from "./category.ts";
import { countsOf, firstOf } from "./count-rules.ts";
import { warnOf } from "./warn-of.ts";

export const CHROMIUM_BOOKMARKS_EVALUATOR = defineNativeEvaluator({
  ...evaluatorOf("chromium-bookmarks"),
  summary: "Compares the bookmarks of a browser with those in the vault.",
  sourceInventoryUnavailableCode: "CHROMIUM_BOOKMARK_SOURCE_INVENTORY_UNAVAILABLE",
  sourceInventoryUnavailableMessage:
    "The Chromium bookmark evaluator needs source counts for folders, bookmarks, URLs, dates, and hierarchy.",
  categories: [
    category(
      "folders",
      "Folders",
      "folders",
      firstOf("tree.folderCount", "folders.totalCount"),
      "bookmarkFolders",
    ),
    category(
      "bookmarks",
      "Bookmarks",
      "bookmarks",
      firstOf("tree.bookmarkCount", "bookmarks.totalCount"),
      "bookmarks",
    ),
    category("urls", "URLs", "addresses", firstOf("urls.urlCount", "bookmarks.urlCount"), "urls"),
    category("dates", "Saved Dates", "date_added", firstOf("dates.dateAddedCount"), "bookmarkDates"),
    category("hierarchy", "Hierarchy", "nested folders", firstOf("hierarchy.edgeCount"), "hierarchyEdges"),
  ],
  // Diagnostics and encrypted files are told apart in the details, though they share one code and
  // message. Either counter reads as 0 when the analysis lacks it.
  caveats: (analysis) => {
    const count = countsOf(analysis);
    return warnOf(
      "CHROMIUM_BOOKMARK_SOURCE_WARNINGS",
      "The Chromium bookmark source analysis reported parser diagnostics or unsupported encrypted bookmark files.",
      {
        diagnosticCount: count("diagnostics.count"),
        encryptedUnsupported: count("files.encryptedUnsupportedCount"),
      },
    );
  },
});
