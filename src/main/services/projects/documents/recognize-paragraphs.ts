import { textOf } from "../../../../../shared/projects/document-revision.ts";
import type { DocumentBlock, DocumentRow } from "../../../../../shared/projects/project-documents.ts";

/** Gives back its name to each paragraph that a model has written anew as it was, so that it stays the same one. */
export function recognizeParagraphs(
  rows: readonly DocumentRow[],
  blocks: readonly DocumentBlock[],
): readonly DocumentRow[] {
  const known = new Set(blocks.map(({ sourceUid }) => sourceUid));
  const named = new Set(rows.map(({ sourceUid }) => sourceUid));
  const unnamed = Map.groupBy(
    blocks.filter(({ sourceUid }) => !named.has(sourceUid)),
    (block) => textOf(block).trim(),
  );
  return rows.map((row) => {
    if (row.sourceUid !== undefined && known.has(row.sourceUid)) return row;
    const text = (row.markdown ?? row.content)?.trim();
    const same = text ? unnamed.get(text)?.shift() : undefined;
    return same ? { ...row, sourceUid: same.sourceUid } : row;
  });
}

interface Comparison {
  /** The paragraphs whose present text won't be there any more. */
  readonly going: readonly DocumentBlock[];
  readonly coming: readonly string[];
}

/** What changes when a model writes a document anew. */
export function compareWithRows(blocks: readonly DocumentBlock[], rows: readonly DocumentRow[]): Comparison {
  const present = new Map(blocks.map((block) => [block.sourceUid, textOf(block).trim()]));
  const kept = new Set<string>();
  const coming = recognizeParagraphs(rows, blocks).flatMap(({ sourceUid = "", markdown, content }) => {
    const text = (markdown ?? content)?.trim();
    if (text !== undefined && text !== present.get(sourceUid)) return text;
    kept.add(sourceUid);
    return [];
  });
  return { going: blocks.filter(({ sourceUid }) => present.get(sourceUid) && !kept.has(sourceUid)), coming };
}
