import { type BlockDates, findValidDate, firstValidDate, spanOf } from "../../readwise-dates.ts";
import type { V3Document } from "../readwise-api-records.ts";
import type { ChildrenByParentId } from "./partition-documents.ts";

type Dated = Pick<V3Document, "id" | "category" | "created_at" | "updated_at">;

export const datesOf = ({ created_at, updated_at }: Dated): BlockDates => ({
  ctime: firstValidDate(created_at, updated_at),
  mtime: firstValidDate(updated_at, created_at),
});

/** From the first highlight to the last change of one, or those of the document itself. */
export function deriveDocumentDateRange(document: Dated, children: ChildrenByParentId): BlockDates {
  const highlights = descendantsOf(document, children).filter(
    ({ category, created_at, updated_at }) =>
      category === "highlight" && findValidDate(created_at, updated_at),
  );
  return spanOf(highlights.map(datesOf)) ?? datesOf(document);
}

function descendantsOf(document: Dated, children: ChildrenByParentId): Dated[] {
  const found = new Set<Dated>(children.get(document.id));
  // A set goes on with what is added meanwhile.
  for (const { id } of found) {
    for (const child of children.get(id) ?? []) found.add(child);
  }
  return [...found];
}
