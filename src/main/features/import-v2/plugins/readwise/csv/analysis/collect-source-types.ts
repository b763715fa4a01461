import { inferSourceType } from "../infer-source-type.ts";
import { type BookGroup, isBlank, type ReadwiseRow } from "../readwise-row.ts";
import { addCount, type CountMap, countEach } from "./count-map.ts";

const TOP_AUTHORS = 20;

export interface SourceTypesAnalysis {
  readonly byInferredType: CountMap;
  readonly highlightsByInferredType: CountMap;
  readonly sourcesWithAmazonId: number;
  readonly uniqueAuthorCount: number;
  readonly topAuthorsByHighlightCount: CountMap;
}

export function collectSourceTypes(groups: readonly BookGroup[]): SourceTypesAnalysis {
  const typeOf = ({ row }: BookGroup) => inferSourceType(row["Book Title"] ?? "", row["Book Author"] ?? "");
  const highlightsByInferredType = countEach([]);
  const highlightsByAuthor = countEach([]);
  for (const group of groups) {
    const author = group.row["Book Author"];
    addCount(highlightsByInferredType, typeOf(group), group.children.length);
    if (author?.trim()) addCount(highlightsByAuthor, author, group.children.length);
  }
  const hasAmazonId = (row: ReadwiseRow) => !isBlank(row["Amazon Book ID"]);
  return {
    byInferredType: countEach(groups.map(typeOf)),
    highlightsByInferredType,
    sourcesWithAmazonId: groups.filter(({ children }) => children.some(hasAmazonId)).length,
    uniqueAuthorCount: Object.keys(highlightsByAuthor).length,
    topAuthorsByHighlightCount: takeTopAuthors(highlightsByAuthor),
  };
}

export function takeTopAuthors(counts: CountMap): CountMap {
  const sorted = Object.entries(counts).sort(([, one], [, other]) => other - one);
  return Object.fromEntries(sorted.slice(0, TOP_AUTHORS));
}
