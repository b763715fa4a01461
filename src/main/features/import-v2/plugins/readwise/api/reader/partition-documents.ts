import { parseReadwiseDate } from "../../readwise-dates.ts";
import type { StagedDocument } from "./staged-documents.ts";

export type ChildrenByParentId = ReadonlyMap<string, readonly StagedDocument[]>;

export interface DocumentPartition {
  readonly rootDocuments: readonly StagedDocument[];
  readonly childrenByParentId: ChildrenByParentId;
  /** Their parents did not come with them. */
  readonly orphanedDocuments: readonly StagedDocument[];
  readonly totalDocuments: number;
  readonly totalHighlights: number;
  readonly totalNotes: number;
}

export function partitionDocuments(documents: readonly StagedDocument[]): DocumentPartition {
  const ids = new Set(documents.map(({ id }) => id));
  const rootDocuments = documents.filter(({ parent_id }) => !parent_id);
  const orphanedDocuments = documents.filter(({ parent_id }) => parent_id && !ids.has(parent_id));
  const children = documents.filter(({ parent_id }) => parent_id && ids.has(parent_id));
  const countBelow = (category: string) =>
    [...children, ...orphanedDocuments].filter((each) => each.category === category).length;
  return {
    rootDocuments,
    orphanedDocuments,
    childrenByParentId: Map.groupBy(sortByTime(children), ({ parent_id }) => parent_id!),
    totalDocuments: rootDocuments.length + orphanedDocuments.length,
    totalHighlights: countBelow("highlight"),
    totalNotes: countBelow("note"),
  };
}

function sortByTime(documents: readonly StagedDocument[]): StagedDocument[] {
  const timed = documents.map((document) => ({
    document,
    time: parseReadwiseDate(document.created_at)?.getTime() ?? 0,
  }));
  timed.sort((one, other) => one.time - other.time || (one.document.id < other.document.id ? -1 : 1));
  return timed.map(({ document }) => document);
}
