import { parseReadwiseDate } from "../../readwise-dates.ts";
import { type BookGroup, isBlank, type ReadwiseRow } from "../readwise-row.ts";

export interface DataQualityAnalysis {
  readonly emptyHighlightCount: number;
  readonly invalidDateCount: number;
  readonly singleHighlightSourceCount: number;
  readonly untaggedHighlightCount: number;
  readonly sourcesWithoutAuthor: number;
  readonly locationTypeMismatchCount: number;
  readonly duplicateHighlightCount: number;
}

export function collectDataQuality(
  rows: readonly ReadwiseRow[],
  groups: readonly BookGroup[],
): DataQualityAnalysis {
  const countRows = (isMeant: (row: ReadwiseRow) => boolean) => rows.filter(isMeant).length;
  return {
    emptyHighlightCount: countRows(({ Highlight }) => isBlank(Highlight)),
    invalidDateCount: countRows((row) => !parseReadwiseDate(row["Highlighted at"])),
    singleHighlightSourceCount: groups.filter(({ children }) => children.length === 1).length,
    untaggedHighlightCount: countRows((row) => isBlank(row.Tags) && isBlank(row["Document tags"])),
    sourcesWithoutAuthor: groups.filter(({ row }) => isBlank(row["Book Author"])).length,
    locationTypeMismatchCount: countRows((row) => !isBlank(row["Location Type"]) && isBlank(row.Location)),
    duplicateHighlightCount: groups.reduce((total, group) => total + countRepeated(group), 0),
  };
}

function countRepeated({ children }: BookGroup): number {
  const passages = children.map(({ Highlight = "", Location = "" }) => JSON.stringify([Highlight, Location]));
  return children.length - new Set(passages).size;
}
