/*
 * Describes an Evernote export to SourceReport purely as data: dotted paths into the importer's
 * analysis, each with the words to show for it. Nothing is computed here.
 */
import { SourceReport } from "./source-report.tsx";

/**
 * The keys have to match the names in the tally at resources.byCategory, for which these are the
 * words to show.
 */
const FILE_TYPES = {
  image: "Pictures",
  pdf: "PDFs",
  audio: "Recordings",
  video: "Videos",
  other: "Other files",
};

/** Notebooks of Evernote. */
export default function EvernoteEvalWidgets() {
  // Each flaw gives its path, then the wording for one and for several, written to follow a
  // number. "bytes" selects a format; facts without one are plain counts.
  return (
    <SourceReport
      total="totalNotes"
      arrived="tempDbStageRoots"
      flaws={[
        [
          "contentStructure.notesWithEncryptedSections",
          "note has encrypted parts that only Evernote can open",
          "notes have encrypted parts that only Evernote can open",
        ],
        [
          "dataQuality.validationErrors.total",
          "place of the export is damaged",
          "places of the export are damaged",
        ],
      ]}
      span={["temporal.earliestCreated", "temporal.latestUpdated"]}
      growth={["Notes", "temporal.notesByYear"]}
      facts={[
        ["Tags", "tags.uniqueTagCount"],
        ["Files", "resources.totalCount"],
        ["Size of the files", "resources.totalBytes", "bytes"],
        ["Open tasks", "tasks.openTasks"],
        ["Web clips", "authorship.webClipCount"],
        ["Empty notes", "contentStructure.notesWithEmptyContent"],
        ["Notes without a date", "temporal.missingCreatedCount"],
      ]}
      rankings={[
        ["Notebooks", "notebooks.notesByNotebook"],
        ["Tags", "tags.notesByTag"],
        ["Files by type", "resources.byCategory", { names: FILE_TYPES }],
      ]}
    />
  );
}
