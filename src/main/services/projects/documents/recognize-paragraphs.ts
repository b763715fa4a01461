import { textOf } from "../../../../../shared/projects/document-revision.ts";
import type { DocumentBlock, DocumentRow } from "../../../../../shared/projects/project-documents.ts";

/**
 * Gives back its name to each paragraph that a model has written anew as it was, so that it stays the same one. The rows of
 * those that stay have no text, nor do they change any.
 */
export function recognizeParagraphs(
  rows: readonly DocumentRow[],
  blocks: readonly DocumentBlock[],
): readonly DocumentRow[] {
  const left = new Map(blocks.map((block) => [block.sourceUid, block]));
  const named = new Set(rows.map(({ sourceUid }) => sourceUid));
  const unnamed = Map.groupBy(
    blocks.filter(({ sourceUid }) => !named.has(sourceUid)),
    (block) => textOf(block).trim(),
  );
  return rows.map((row) => {
    const text = textIn(row);
    const block = left.get(row.sourceUid ?? "") ?? (text ? unnamed.get(text)?.shift() : undefined);
    if (!block) return row;
    const { sourceUid } = block;
    left.delete(sourceUid);
    if (text !== undefined && text !== textOf(block).trim()) return row;
    const { content: _, markdown: __, ...kept } = row;
    return { ...kept, sourceUid };
  });
}

interface Comparison {
  /** The paragraphs whose present text won't be there any more. */
  readonly going: readonly DocumentBlock[];
  readonly coming: readonly string[];
}

/** What changes when a model writes a document anew. */
export function compareWithRows(blocks: readonly DocumentBlock[], rows: readonly DocumentRow[]): Comparison {
  const known = recognizeParagraphs(rows, blocks);
  const kept = new Set(known.flatMap((row) => (textIn(row) === undefined ? row.sourceUid : [])));
  return {
    going: blocks.filter(({ sourceUid }) => !kept.has(sourceUid)),
    coming: known.flatMap((row) => textIn(row) ?? []),
  };
}

const textIn = ({ markdown, content }: DocumentRow): string | undefined => (markdown ?? content)?.trim();
