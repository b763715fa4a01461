/*
 * Declares how a folder on disk is compared with the files and folders in the vault. Files,
 * directories and symlinks are counted from stats, with the pre-scan as a fallback for each. Files
 * and directories are required, files with text and symlinks optional.
 */
import { defineNativeEvaluator } from "../define-native-evaluator.ts";
import { readCountAt, readDottedPath } from "../source-counts.ts";
import { category, evaluatorOf } from "./category.ts";
import { type CountRule, firstOf } from "./count-rules.ts";
import { takeAnyAnalysis } from "./find-source.ts";

/** Older imports haven't counted them. */
const WITH_TEXT: CountRule = {
  sourcePaths: ["stats.textFileCount"],
  // This is the one category here that never has an unknown source count: a missing number becomes
  // 0, so older imports expect no files with text instead of leaving the count open.
  sourceCount: (analysis) => readCountAt(analysis, "stats.textFileCount") ?? 0,
};

export const FILESYSTEM_EVALUATOR = defineNativeEvaluator({
  ...evaluatorOf("filesystem"),
  displayName: "filesystem",
  summary: "Compares a folder with the files and folders in the vault.",
  sourceInventoryUnavailableCode: "FILESYSTEM_SOURCE_INVENTORY_UNAVAILABLE",
  sourceInventoryUnavailableMessage:
    "The filesystem evaluator needs source counts for files, directories, and symlinks.",
  findSource: takeAnyAnalysis,
  categories: [
    category("files", "Files", "files", firstOf("stats.fileCount", "preScan.fileCount"), "files"),
    category(
      "directories",
      "Directories",
      "folders",
      firstOf("stats.folderCount", "preScan.folderCount"),
      "folders",
    ),
    category("texts", "Files with text", "files with text", WITH_TEXT, "textFiles", "optional"),
    category(
      "symlinks",
      "Symlinks",
      "symbolic links",
      firstOf("stats.symlinkCount", "preScan.symlinkCount"),
      "symlinks",
      "optional",
    ),
  ],
  caveats: (analysis) => {
    // Just the boolean true counts as truncated; a missing pre-scan or any other value gives no
    // caveat. There is no number to report, so the caveat is built by hand and has no details.
    if (readDottedPath(analysis, "preScan.truncated") !== true) return [];
    const message = "The filesystem pre-scan was truncated, so source counts may be partial.";
    return [{ code: "FILESYSTEM_PRE_SCAN_TRUNCATED", severity: "limits_trust", message }];
  },
});
