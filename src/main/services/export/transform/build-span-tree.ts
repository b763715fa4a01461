/*
 * Nests annotations by recursion: each one takes over those that lie wholly inside of it, and
 * plain text fills the gaps between them. Sorting puts the longer one first at equal starts, so
 * that an outer annotation is met before its inner ones.
 */
import type { AnnotationChild } from "./annotation-node.ts";
import type { PlacedAnnotation } from "./annotation-records.ts";

/** Puts annotations that know their places into each other. What crosses the end of an earlier one is left out. */
export function buildSpanTree(text: string, annotations: readonly PlacedAnnotation[]): AnnotationChild[] {
  const sorted = annotations.toSorted((one, other) => one.start - other.start || other.end - one.end);
  return buildSpan(text, 0, text.length, sorted);
}

function buildSpan(
  text: string,
  from: number,
  to: number,
  candidates: readonly PlacedAnnotation[],
): AnnotationChild[] {
  const kept = candidates.filter(({ start, end }) => start < to && end > from);
  const children: AnnotationChild[] = [];
  let cursor = from;
  kept.forEach((annotation, position) => {
    const { start, end, ...node } = annotation;
    // With 0–6, 2–4 and 4–8, the second is already inside of the first and the third is dropped,
    // since both start before the cursor at 6.
    if (start < cursor) return;
    if (start > cursor) children.push(text.slice(cursor, start));
    const inner: PlacedAnnotation[] = [];
    let index = position;
    for (let next = kept[++index]; next && next.start < end; next = kept[++index]) {
      if (next.end <= end) inner.push(next);
    }
    children.push({ ...node, range: { start, end }, children: buildSpan(text, start, end, inner) });
    cursor = Math.max(cursor, end);
  });
  if (cursor < to) children.push(text.slice(cursor, to));
  return children;
}
