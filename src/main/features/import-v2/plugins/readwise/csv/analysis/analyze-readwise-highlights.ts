import type { BookGroup, ReadwiseRow } from "../readwise-row.ts";
import { type AnnotationsAnalysis, collectAnnotations } from "./collect-annotations.ts";
import { collectDataQuality, type DataQualityAnalysis } from "./collect-data-quality.ts";
import { collectLocations, type LocationsAnalysis } from "./collect-locations.ts";
import { collectSourceTypes, type SourceTypesAnalysis } from "./collect-source-types.ts";
import { collectTags, type TagsAnalysis } from "./collect-tags.ts";
import { collectTemporal, type TemporalAnalysis } from "./collect-temporal.ts";
import { type HighlightStructure, summarizeLengths } from "./summarize-lengths.ts";

/** What an exported table holds, counted without regard to what is made of it. */
export interface ReadwiseHighlightsAnalysis {
  readonly version: 1;
  readonly totalHighlights: number;
  readonly totalSources: number;
  readonly export: {
    readonly fileCount: number;
    readonly totalFileSizeBytes: number;
    readonly columnCount: number;
    readonly columnNames: readonly string[];
  };
  readonly temporal: TemporalAnalysis;
  readonly sourceTypes: SourceTypesAnalysis;
  readonly highlightStructure: HighlightStructure;
  readonly annotations: AnnotationsAnalysis;
  readonly tags: TagsAnalysis;
  readonly locations: LocationsAnalysis;
  readonly dataQuality: DataQualityAnalysis;
}

export function analyzeReadwiseHighlights(
  rows: readonly ReadwiseRow[],
  groupsByKey: ReadonlyMap<string, BookGroup>,
  { fileSizeBytes }: { readonly fileName: string; readonly fileSizeBytes: number },
): ReadwiseHighlightsAnalysis {
  const groups = [...groupsByKey.values()];
  const columnNames = Object.keys(rows[0] ?? {});
  return {
    version: 1,
    totalHighlights: rows.length,
    totalSources: groups.length,
    export: { fileCount: 1, totalFileSizeBytes: fileSizeBytes, columnCount: columnNames.length, columnNames },
    temporal: collectTemporal(rows),
    sourceTypes: collectSourceTypes(groups),
    highlightStructure: summarizeLengths(
      groups.map(({ children }) => children.length),
      rows.map(({ Highlight = "" }) => Highlight.length),
    ),
    annotations: collectAnnotations(rows),
    tags: collectTags(rows, groups.length),
    locations: collectLocations(rows, groups),
    dataQuality: collectDataQuality(rows, groups),
  };
}
