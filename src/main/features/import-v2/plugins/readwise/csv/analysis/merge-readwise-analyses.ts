import type { ReadwiseHighlightsAnalysis } from "./analyze-readwise-highlights.ts";
import { takeTopAuthors } from "./collect-source-types.ts";
import { describeSpan } from "./collect-temporal.ts";
import { addCountMaps, type CountMap } from "./count-map.ts";
import { summarizeLengths, summarizeNoteLengths } from "./summarize-lengths.ts";

type Analysis = ReadwiseHighlightsAnalysis;

/** What several exported tables hold together. */
export function mergeReadwiseAnalyses(analyses: readonly Analysis[]): Analysis {
  const [first, ...others] = analyses;
  if (!first) throw new Error("mergeReadwiseAnalyses: at least one analysis is required");
  return others.reduce(mergeTwo, first);
}

function mergeTwo(one: Analysis, other: Analysis): Analysis {
  return {
    version: 1,
    totalHighlights: one.totalHighlights + other.totalHighlights,
    totalSources: one.totalSources + other.totalSources,
    export: mergeExports(one.export, other.export),
    temporal: mergeTemporal(one.temporal, other.temporal),
    sourceTypes: mergeSourceTypes(one.sourceTypes, other.sourceTypes),
    highlightStructure: mergeStructures(one.highlightStructure, other.highlightStructure),
    annotations: mergeAnnotations(one.annotations, other.annotations),
    tags: mergeTags(one.tags, other.tags),
    locations: addUp(one.locations, other.locations),
    dataQuality: addUp(one.dataQuality, other.dataQuality),
  };
}

function mergeExports(one: Analysis["export"], other: Analysis["export"]): Analysis["export"] {
  const columnNames = [...new Set([...one.columnNames, ...other.columnNames])];
  return {
    fileCount: one.fileCount + other.fileCount,
    totalFileSizeBytes: one.totalFileSizeBytes + other.totalFileSizeBytes,
    columnCount: columnNames.length,
    columnNames,
  };
}

function mergeTemporal(one: Analysis["temporal"], other: Analysis["temporal"]): Analysis["temporal"] {
  const { earliestHighlighted: _earliest, latestHighlighted: _latest, ...sum } = addUp(one, other);
  const ends = [one, other].flatMap(({ earliestHighlighted, latestHighlighted }) => [
    earliestHighlighted,
    latestHighlighted,
  ]);
  return { ...sum, ...describeSpan(ends), activeMonthCount: Object.keys(sum.highlightsByMonth).length };
}

function mergeSourceTypes(
  one: Analysis["sourceTypes"],
  other: Analysis["sourceTypes"],
): Analysis["sourceTypes"] {
  const sum = addUp(one, other);
  return { ...sum, topAuthorsByHighlightCount: takeTopAuthors(sum.topAuthorsByHighlightCount) };
}

function mergeStructures(
  one: Analysis["highlightStructure"],
  other: Analysis["highlightStructure"],
): Analysis["highlightStructure"] {
  return summarizeLengths(
    [...one.perSourceHighlightCounts, ...other.perSourceHighlightCounts],
    [...one.perHighlightTextLengths, ...other.perHighlightTextLengths],
  );
}

function mergeAnnotations(
  { noteLengthStats: _stats, perNoteTextLengths, ...one }: Analysis["annotations"],
  { noteLengthStats: _otherStats, perNoteTextLengths: otherLengths, ...other }: Analysis["annotations"],
): Analysis["annotations"] {
  return { ...addUp(one, other), ...summarizeNoteLengths([...perNoteTextLengths, ...otherLengths]) };
}

function mergeTags(one: Analysis["tags"], other: Analysis["tags"]): Analysis["tags"] {
  const sum = addUp(one, other);
  return {
    ...sum,
    uniqueHighlightTagCount: Object.keys(sum.highlightTagCounts).length,
    uniqueDocumentTagCount: Object.keys(sum.documentTagCounts).length,
  };
}

/** Adds the numbers, and the counts of each label. */
function addUp<Section extends object>(one: Section, other: Section): Section {
  const sums = Object.entries(one).map(([name, value]) => {
    const second = other[name as keyof Section] as unknown;
    if (typeof value === "number") return [name, value + (second as number)];
    return [name, typeof value === "object" ? addCountMaps(value as CountMap, second as CountMap) : value];
  });
  return Object.fromEntries(sums) as Section;
}
