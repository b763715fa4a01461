import { type HighlightVariant, highlightVariantOf } from "../highlight-variant.ts";
import { isBlank, type ReadwiseRow } from "./readwise-row.ts";

export const ReadwiseVariantDetector = {
  detectVariant: (row: ReadwiseRow): HighlightVariant =>
    highlightVariantOf({
      hasNote: !isBlank(row.Note) || !isBlank(row["Highlight Note"]),
      hasTags: !isBlank(row.Tags),
      hasColor: !isBlank(row.Color),
    }),
};
