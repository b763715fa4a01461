/*
 * Joins the analyses of single files into one of the same shape. Numbers are added, counts are
 * added name by name, and depths take the highest. What can't be added, such as dates, medians and
 * the number of distinct properties, is worked out anew from the joined values. The inputs are
 * left unchanged, but a lone analysis is returned as it is.
 */
import { computeDistributionStats } from "../../../shared/distribution-stats.ts";
import type { MarkdownSourceAnalysis } from "./analyze-markdown-file.ts";
import type { Counts } from "./count-matches.ts";

/**
 * The same section of each analysis, in the order of the files.
 */
type Section<Name extends keyof MarkdownSourceAnalysis> = readonly MarkdownSourceAnalysis[Name][];

const MS_PER_DAY = 86_400_000;

/** One analysis of all files. Lists that are as long as the import are joined and sorted once, not for each file anew. */
export function mergeMarkdownAnalyses(analyses: readonly MarkdownSourceAnalysis[]): MarkdownSourceAnalysis {
  const [first] = analyses;
  if (!first) throw new Error("mergeMarkdownAnalyses: at least one analysis is required");
  if (analyses.length === 1) return first;
  const all = <Name extends keyof MarkdownSourceAnalysis>(name: Name) => analyses.map((each) => each[name]);
  // The source mode is a text, which adding up would spoil, so the first one is put over it and
  // has to come after the spread. The version is no sum either.
  return {
    version: 1,
    totalFiles: sum(all("totalFiles")),
    totalWords: sum(all("totalWords")),
    export: { ...addUp(all("export")), sourceMode: first.export.sourceMode },
    temporal: mergeTemporal(all("temporal")),
    fileStructure: mergeFileStructure(all("fileStructure")),
    contentStructure: mergeContentStructure(all("contentStructure")),
    contentFeatures: addUp(all("contentFeatures")),
    frontmatter: mergeFrontmatter(all("frontmatter")),
    embeddedResources: addUp(all("embeddedResources")),
    dataQuality: addUp(all("dataQuality")),
  };
}

function mergeTemporal(sections: Section<"temporal">): MarkdownSourceAnalysis["temporal"] {
  // Files without the date drop out. ISO texts of one form sort by time when sorted as text, so
  // the first is the earliest and the last the latest.
  const inOrder = (name: "earliestCreated" | "latestCreated" | "earliestModified" | "latestModified") =>
    sections.flatMap((section) => section[name] ?? []).sort();
  const earliestCreated = inOrder("earliestCreated")[0];
  const latestCreated = inOrder("latestCreated").at(-1);
  // Without any created date the span is 0.
  const spanMs =
    earliestCreated && latestCreated ? Date.parse(latestCreated) - Date.parse(earliestCreated) : 0;
  // From 1 to 11 January there are 864,000,000 ms, which is 10 days. The source is that of the
  // first file, whatever the others have.
  return {
    earliestCreated,
    latestCreated,
    earliestModified: inOrder("earliestModified")[0],
    latestModified: inOrder("latestModified").at(-1),
    dateSpanDays: Math.round(spanMs / MS_PER_DAY),
    filesByYear: mergeCounts(sections.map(({ filesByYear }) => filesByYear)),
    filesByMonth: mergeCounts(sections.map(({ filesByMonth }) => filesByMonth)),
    missingDateCount: sum(sections.map(({ missingDateCount }) => missingDateCount)),
    temporalSource: sections[0]!.temporalSource,
  };
}

function mergeFileStructure(sections: Section<"fileStructure">): MarkdownSourceAnalysis["fileStructure"] {
  // A median can't be had from other medians, so the sizes of the single files are carried along
  // and the statistics made from them: 10, 30 and 0 give a median of 10 and a maximum of 30.
  const perFileSizeBytes = sections.flatMap((section) => section.perFileSizeBytes);
  return {
    fileSizeStats: computeDistributionStats(perFileSizeBytes),
    fileSizeBuckets: mergeCounts(sections.map(({ fileSizeBuckets }) => fileSizeBuckets)),
    maxDirectoryDepth: highest(sections.map(({ maxDirectoryDepth }) => maxDirectoryDepth)),
    filesByDepth: mergeCounts(sections.map(({ filesByDepth }) => filesByDepth)),
    fileExtensions: mergeCounts(sections.map(({ fileExtensions }) => fileExtensions)),
    perFileSizeBytes,
  };
}

function mergeContentStructure(
  sections: Section<"contentStructure">,
): MarkdownSourceAnalysis["contentStructure"] {
  // Both lists keep the order of the files, so the same place in each belongs to the same file.
  const perFileWordCounts = sections.flatMap((section) => section.perFileWordCounts);
  const perFileLineCounts = sections.flatMap((section) => section.perFileLineCounts);
  return {
    wordCountStats: computeDistributionStats(perFileWordCounts),
    lineCountStats: computeDistributionStats(perFileLineCounts),
    headingsByLevel: mergeCounts(sections.map(({ headingsByLevel }) => headingsByLevel)),
    filesWithHeadingLevel: mergeCounts(sections.map(({ filesWithHeadingLevel }) => filesWithHeadingLevel)),
    maxHeadingDepth: highest(sections.map(({ maxHeadingDepth }) => maxHeadingDepth)),
    perFileWordCounts,
    perFileLineCounts,
  };
}

function mergeFrontmatter(sections: Section<"frontmatter">): MarkdownSourceAnalysis["frontmatter"] {
  // Adding counts a property once for each file that has it: two files with "date" alone would
  // give 2 distinct ones. The number is therefore taken again from the merged names, which gives
  // 1.
  const merged = addUp(sections);
  return { ...merged, distinctPropertyCount: Object.keys(merged.propertyDistribution).length };
}

/** For sections that hold numbers, and counts by name, alone. */
function addUp<Fields extends object>(sections: readonly Fields[]): Fields {
  // The first section names the fields for all, which holds as they all come from the same
  // function.
  const names = Object.keys(sections[0]!) as (keyof Fields)[];
  // The first value decides how a field is merged. A text or a list would come out wrong here, so
  // a section that gets such a field needs its own merge.
  const merged = names.map((name) => {
    const values: readonly unknown[] = sections.map((section) => section[name]);
    return [name, typeof values[0] === "object" ? mergeCounts(values as Counts[]) : sum(values as number[])];
  });
  return Object.fromEntries(merged);
}

function mergeCounts(all: readonly Counts[]): Counts {
  // Names come from the files, and on a plain object "constructor" would already have a value
  // before the first count. A map has nothing but what was put in.
  const merged = new Map<string, number>();
  for (const counts of all) {
    for (const [name, count] of Object.entries(counts)) merged.set(name, (merged.get(name) ?? 0) + count);
  }
  return Object.fromEntries(merged);
}

const sum = (numbers: readonly number[]): number => numbers.reduce((total, each) => total + each, 0);

/**
 * Compares in steps, as spreading the list into one call would pass an argument for each file, and
 * very many of them can exceed what a call takes. An empty list gives 0.
 */
const highest = (numbers: readonly number[]): number =>
  numbers.reduce((most, each) => Math.max(most, each), 0);
