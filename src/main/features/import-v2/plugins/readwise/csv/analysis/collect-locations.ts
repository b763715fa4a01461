import { type BookGroup, isBlank, type ReadwiseRow } from "../readwise-row.ts";
import { type CountMap, countEach } from "./count-map.ts";

export interface LocationsAnalysis {
  readonly byLocationType: CountMap;
  readonly sourcesByLocationType: CountMap;
  readonly highlightsWithLocation: number;
  readonly highlightsWithoutLocation: number;
  readonly timeOffsetCount: number;
  readonly positionalLocationCount: number;
}

const typeOf = (row: ReadwiseRow): string => row["Location Type"]?.trim() || "none";

export function collectLocations(
  rows: readonly ReadwiseRow[],
  groups: readonly BookGroup[],
): LocationsAnalysis {
  const byLocationType = countEach(rows.map(typeOf));
  const { time_offset = 0, page = 0, offset = 0, location = 0 } = byLocationType;
  const highlightsWithoutLocation = rows.filter(({ Location }) => isBlank(Location)).length;
  return {
    byLocationType,
    sourcesByLocationType: countEach(groups.map(({ row }) => typeOf(row))),
    highlightsWithLocation: rows.length - highlightsWithoutLocation,
    highlightsWithoutLocation,
    timeOffsetCount: time_offset,
    positionalLocationCount: page + offset + location,
  };
}
