/** What the user has added to a highlight. */
export type HighlightVariant = "annotated" | "tagged" | "colored" | "plain";

export function highlightVariantOf({
  hasNote,
  hasTags,
  hasColor,
}: Readonly<Record<"hasNote" | "hasTags" | "hasColor", boolean>>): HighlightVariant {
  if (hasNote) return "annotated";
  if (hasTags) return "tagged";
  return hasColor ? "colored" : "plain";
}
