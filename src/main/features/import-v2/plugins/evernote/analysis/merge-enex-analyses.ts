/*
 * Folds the analyses of several files into one, pair by pair, with a function for each section
 * that needs more than adding. Plain counters are summed by `addCounts`, while values that do not
 * add up, such as averages, distinct names and the span of dates, are derived again from merged
 * data. The inputs are left unchanged. Each result has the shape of its inputs, so it can be
 * merged with the next file.
 */
import { withDateSpan, withoutMissing } from "./collect-temporal.ts";
import { addCounts, roundedAverage, sumOf } from "./counts.ts";
import type { EnexSourceAnalysis } from "./source-analysis.ts";

type Merge<Name extends keyof EnexSourceAnalysis> = (
  a: EnexSourceAnalysis[Name],
  b: EnexSourceAnalysis[Name],
) => EnexSourceAnalysis[Name];

/** One analysis of all files of an import. */
export function mergeEnexAnalyses(analyses: readonly EnexSourceAnalysis[]): EnexSourceAnalysis {
  // `reduce` has no start value, so an empty list would fail with a less telling error. A single
  // analysis is returned as it is.
  if (analyses.length === 0) throw new Error("mergeEnexAnalyses: at least one analysis is required");
  return analyses.reduce((a, b) => {
    // Summed first because `mergeTags` needs the notes of both sides for its average.
    const totalNotes = a.totalNotes + b.totalNotes;
    return {
      version: 1,
      totalNotes,
      export: mergeExport(a.export, b.export),
      temporal: mergeTemporal(a.temporal, b.temporal),
      notebooks: mergeNotebooks(a.notebooks, b.notebooks),
      tags: mergeTags(a.tags, b.tags, totalNotes),
      contentStructure: mergeContentStructure(a.contentStructure, b.contentStructure),
      tasks: addCounts(a.tasks, b.tasks),
      resources: mergeResources(a.resources, b.resources),
      geospatial: addCounts(a.geospatial, b.geospatial),
      authorship: mergeAuthorship(a.authorship, b.authorship),
      reminders: addCounts(a.reminders, b.reminders),
      dataQuality: mergeDataQuality(a.dataQuality, b.dataQuality),
    };
  });
}

/** The newest file tells what made the export. */
const mergeExport: Merge<"export"> = (a, b) => ({
  ...((b.exportDate ?? "") > (a.exportDate ?? "") ? b : a),
  fileCount: a.fileCount + b.fileCount,
  totalFileSizeBytes: a.totalFileSizeBytes + b.totalFileSizeBytes,
});

/**
 * Drops missing times before sorting, so `Date.parse` never meets `undefined`; if neither side has
 * a time, the field is left out. The span is measured between the merged ends, not added: 1 to 10
 * January and 5 to 20 January give 19 days.
 */
const mergeTemporal: Merge<"temporal"> = (a, b) => {
  const times = {
    earliestCreated: [a.earliestCreated, b.earliestCreated].filter(isGiven).toSorted(byTime)[0],
    latestCreated: [a.latestCreated, b.latestCreated].filter(isGiven).toSorted(byTime).at(-1),
    earliestUpdated: [a.earliestUpdated, b.earliestUpdated].filter(isGiven).toSorted(byTime)[0],
    latestUpdated: [a.latestUpdated, b.latestUpdated].filter(isGiven).toSorted(byTime).at(-1),
  };
  return {
    ...withoutMissing(times),
    ...withDateSpan(times),
    notesByYear: addCounts(a.notesByYear, b.notesByYear),
    missingCreatedCount: a.missingCreatedCount + b.missingCreatedCount,
    missingUpdatedCount: a.missingUpdatedCount + b.missingUpdatedCount,
  };
};

const isGiven = (time: string | undefined): time is string => time !== undefined;
const byTime = (a: string, b: string): number => Date.parse(a) - Date.parse(b);

/** Two files of the same name are parts of one notebook. */
const mergeNotebooks: Merge<"notebooks"> = (a, b) => {
  // The count follows from the merged keys. "Work" with 3 notes and "Work" with 2 give one
  // notebook with 5.
  const notesByNotebook = addCounts(a.notesByNotebook, b.notesByNotebook);
  return { count: Object.keys(notesByNotebook).length, notesByNotebook };
};

function mergeTags(
  a: EnexSourceAnalysis["tags"],
  b: EnexSourceAnalysis["tags"],
  totalNotes: number,
): EnexSourceAnalysis["tags"] {
  // Tags found in both files share a key, so the unique count is taken after merging and not
  // summed. The average is assignments over notes: 6 on 2 notes and 4 on 8 notes give 10 / 10 = 1,
  // whereas the mean of 3 and 0.5 would be 1.75.
  const notesByTag = addCounts(a.notesByTag, b.notesByTag);
  return {
    uniqueTagCount: Object.keys(notesByTag).length,
    notesByTag,
    untaggedNoteCount: a.untaggedNoteCount + b.untaggedNoteCount,
    maxTagsPerNote: Math.max(a.maxTagsPerNote, b.maxTagsPerNote),
    avgTagsPerNote: roundedAverage(sumOf(Object.values(notesByTag)), totalNotes, 2),
  };
}

/**
 * Takes the nested sizes out first, since `addCounts` can add only plain numbers.
 */
const mergeContentStructure: Merge<"contentStructure"> = (
  { rawContentSize: a, ...countersOfA },
  { rawContentSize: b, ...countersOfB },
) => {
  const totalBytes = a.totalBytes + b.totalBytes;
  return {
    ...addCounts(countersOfA, countersOfB),
    rawContentSize: {
      totalBytes,
      minBytes: Math.min(a.minBytes, b.minBytes),
      maxBytes: Math.max(a.maxBytes, b.maxBytes),
      avgBytes: roundedAverage(totalBytes, estimateNotes(a) + estimateNotes(b)),
    },
  };
};

/**
 * This section does not carry its number of notes, so it is worked back from the average. As that
 * is rounded, the result is approximate: 1000 bytes at 333 give 3.003 notes, and with 500 bytes at
 * 250 the merged average is 1500 / 5.003, rounded to 300. The `|| 1` avoids 0 / 0.
 */
const estimateNotes = ({
  totalBytes,
  avgBytes,
}: EnexSourceAnalysis["contentStructure"]["rawContentSize"]): number => totalBytes / (avgBytes || 1);

/**
 * The counters, `distinctCount` among them, are kept per note and may be added. MIME types are
 * united instead, as both files may have the same ones, and sorted so that their order does not
 * depend on that of the files.
 */
const mergeResources: Merge<"resources"> = (
  { uniqueMimeTypes: typesOfA, byCategory: a, ...countersOfA },
  { uniqueMimeTypes: typesOfB, byCategory: b, ...countersOfB },
) => ({
  ...addCounts(countersOfA, countersOfB),
  uniqueMimeTypes: [...new Set([...typesOfA, ...typesOfB])].toSorted(),
  byCategory: {
    image: addCounts(a.image, b.image),
    pdf: addCounts(a.pdf, b.pdf),
    audio: addCounts(a.audio, b.audio),
    video: addCounts(a.video, b.video),
    other: addCounts(a.other, b.other),
  },
});

/**
 * Separates the two records from the plain counters, which are then spread beside them. A new
 * field that is not a number must be taken out here as well.
 */
const mergeAuthorship: Merge<"authorship"> = (
  { authorCounts: authorsOfA, sourceApplicationCounts: applicationsOfA, ...a },
  { authorCounts: authorsOfB, sourceApplicationCounts: applicationsOfB, ...b },
) => ({
  authorCounts: addCounts(authorsOfA, authorsOfB),
  sourceApplicationCounts: addCounts(applicationsOfA, applicationsOfB),
  ...addCounts(a, b),
});

/**
 * Titles are not part of an analysis, so duplicates are summed per file: a title used once in each
 * of two files does not count.
 */
const mergeDataQuality: Merge<"dataQuality"> = (
  { validationErrors: errorsOfA, ...a },
  { validationErrors: errorsOfB, ...b },
) => ({ validationErrors: addCounts(errorsOfA, errorsOfB), ...addCounts(a, b) });
