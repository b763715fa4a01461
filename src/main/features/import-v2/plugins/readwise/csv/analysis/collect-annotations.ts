import { bookKeyOf, isBlank, type ReadwiseRow } from "../readwise-row.ts";
import { ReadwiseVariantDetector } from "../readwise-variant-detector.ts";
import { countEach, sumOf } from "./count-map.ts";
import { summarizeNoteLengths } from "./summarize-lengths.ts";

export type AnnotationsAnalysis = ReturnType<typeof collectAnnotations>;

export function collectAnnotations(rows: readonly ReadwiseRow[]) {
  const byColor = countEach(rows.flatMap(({ Color }) => Color?.trim().toLowerCase() || []));
  const withNotes = rows.filter(({ Note }) => !isBlank(Note));
  return {
    byVariant: countEach(rows.map(ReadwiseVariantDetector.detectVariant)),
    byColor,
    coloredHighlightCount: sumOf(byColor),
    highlightsWithNotes: withNotes.length,
    ...summarizeNoteLengths(withNotes.map(({ Note = "" }) => Note.trim().length)),
    sourcesWithNotes: new Set(withNotes.map(bookKeyOf)).size,
    highlightsWithUrls: rows.filter(({ Highlight = "" }) => /https?:\/\/\S/.test(Highlight)).length,
  };
}
