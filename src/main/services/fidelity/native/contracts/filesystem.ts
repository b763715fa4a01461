import { defineNativeEvaluator } from "../define-native-evaluator.ts";
import { readDottedPath } from "../source-counts.ts";
import { category, evaluatorOf } from "./category.ts";
import { firstOf } from "./count-rules.ts";
import { takeAnyAnalysis } from "./find-source.ts";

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
    if (readDottedPath(analysis, "preScan.truncated") !== true) return [];
    const message = "The filesystem pre-scan was truncated, so source counts may be partial.";
    return [{ code: "FILESYSTEM_PRE_SCAN_TRUNCATED", severity: "limits_trust", message }];
  },
});
