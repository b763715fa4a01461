import { defineNativeEvaluator } from "../define-native-evaluator.ts";
import { category, evaluatorOf } from "./category.ts";
import { countsOf, firstOf } from "./count-rules.ts";
import { takeAnyAnalysis } from "./find-source.ts";
import { warnOf } from "./warn-of.ts";

export const OBSIDIAN_EVALUATOR = defineNativeEvaluator({
  ...evaluatorOf("obsidian"),
  displayName: "Obsidian",
  summary: "Compares linked notes with those in the vault.",
  sourceInventoryUnavailableCode: "OBSIDIAN_SOURCE_INVENTORY_UNAVAILABLE",
  sourceInventoryUnavailableMessage:
    "The Obsidian evaluator needs source counts for notes, folders, wikilinks, tags, and embeds.",
  findSource: takeAnyAnalysis,
  categories: [
    category("notes", "Notes", "note files", firstOf("notes.totalCount", "notesProcessed"), "notes"),
    category("folders", "Folders", "folders of the notes", firstOf("folders.totalCount"), "folders"),
    category("wikilinks", "Wikilinks", "wikilinks", firstOf("links.wikilinkCount"), "links"),
    category("tags", "Tags", "different tags", firstOf("tags.uniqueTagCount"), "tags"),
    category("embeds", "Embeds", "embeds", firstOf("embeddedResources.embedCount"), "resourceLike"),
  ],
  caveats: (analysis) =>
    warnOf(
      "OBSIDIAN_INVALID_ROWS",
      "Some Obsidian CSV rows could not be fully interpreted.",
      { invalidRows: countsOf(analysis)("dataQuality.invalidRows", "errorsEncountered") },
      "informational",
    ),
});
