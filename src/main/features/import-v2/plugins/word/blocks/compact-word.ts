/*
 * Shortens nodes of the document tree to what a block stores. The functions follow the nesting
 * from table to row, cell, paragraph and run, and copy on the way, so the tree itself stays
 * unchanged for later blocks. Most of the saving happens in the runs, where unset formatting is
 * dropped and a note shrinks to a reference. Media references gain the data of the stored file.
 */
import type {
  WordDocumentAst,
  WordMediaReference,
  WordNoteNode,
  WordParagraphNode,
  WordRun,
  WordTableCellNode,
  WordTableNode,
  WordTableRowNode,
} from "../model/word-document-ast.ts";
import type { WordMediaResources } from "../package/extract-word-media-resources.ts";
import type { WordDiagnostic } from "../package/word-package.ts";
import { wordNodeSourceUid } from "./word-source-uids.ts";

/** What the compact forms refer to. */
export interface CompactSurroundings {
  /**
   * Needed to name the blocks of notes; it must be the id with which the blocks are made.
   */
  readonly documentId: string;
  readonly media: WordMediaResources;
}

/** The form in which a block keeps its part of the document, for the parser of its text. */
export function compactWordFragment(
  node:
    | WordDocumentAst
    | WordParagraphNode
    | WordTableNode
    | WordTableRowNode
    | WordTableCellNode
    | WordNoteNode,
  surroundings: CompactSurroundings,
): Readonly<Record<string, unknown>> {
  switch (node.type) {
    case "wordDocument": {
      // The body is reduced to its length, as its nodes are stored with their own blocks. Metadata
      // and notes are left out.
      const { type, version, packageSummary, body, diagnostics } = node;
      return { type, version, packageSummary, bodyCount: body.length, diagnostics };
    }
    case "wordParagraph":
      return compactWordParagraph(node, surroundings);
    case "wordTable":
      return { ...node, rows: node.rows.map((row) => compactWordRow(row, surroundings)) };
    case "wordTableRow":
      return compactWordRow(node, surroundings);
    case "wordTableCell":
      return compactWordCell(node, surroundings);
    case "wordNote":
      return { ...node, paragraphs: compactAll(node.paragraphs, surroundings) };
  }
}

const compactWordRow = (row: WordTableRowNode, surroundings: CompactSurroundings) => ({
  ...row,
  cells: row.cells.map((cell) => compactWordCell(cell, surroundings)),
});

const compactWordCell = (cell: WordTableCellNode, surroundings: CompactSurroundings) => ({
  ...cell,
  paragraphs: compactAll(cell.paragraphs, surroundings),
});

/**
 * Bookmarks are taken out of the copy; the blockifier reads them from the tree itself.
 */
const compactWordParagraph = (
  { bookmarks: _, ...paragraph }: WordParagraphNode,
  surroundings: CompactSurroundings,
) => ({ ...paragraph, runs: paragraph.runs.map((run) => compactRun(run, surroundings)) });

const compactAll = (paragraphs: readonly WordParagraphNode[], surroundings: CompactSurroundings) =>
  paragraphs.map((paragraph) => compactWordParagraph(paragraph, surroundings));

function compactRun(run: WordRun, { documentId, media }: CompactSurroundings) {
  // Most runs are plain, and a book has tens of thousands.
  const set = Object.entries(run.formatting).filter(([, value]) => value);
  // Drops false, empty, zero and undefined values, so an absent key means that the formatting is
  // not set. A run with one flag on and five off keeps one entry.
  const compact = { ...run, formatting: Object.fromEntries(set) };
  if (run.type === "media") return { ...compact, media: enrichMediaReference(run.media, media) };
  if (run.type === "text") return compact;
  // What is neither media nor text refers to a note. Its content is not copied; the uid leads to
  // the block of the note.
  const { label, path } = run.note;
  return { ...compact, note: { label, uid: wordNodeSourceUid(documentId, path, "note") } };
}

function enrichMediaReference(reference: WordMediaReference, { byPartPath }: WordMediaResources) {
  const resource = byPartPath.get(reference.partPath);
  // A picture without a stored file keeps its plain reference, so the lack of a resourceUri tells
  // the reader of the block that there is none.
  if (!resource) return reference;
  const { resourceUri, sha256, mimeType, originalName: filename, dimensions } = resource;
  // The data of the stored file comes last and wins over equal names in the reference.
  return { ...reference, resourceUri, sha256, mimeType, filename, ...(dimensions && { dimensions }) };
}

/**
 * Counts by code: two diagnostics of one code and one of another give a total of 3 and the counts
 * 2 and 1. An empty list gives 0 and no codes.
 */
export function summarizeDiagnostics(diagnostics: readonly WordDiagnostic[]) {
  const codes: Record<string, number> = {};
  for (const { code } of diagnostics) codes[code] = (codes[code] ?? 0) + 1;
  return { total: diagnostics.length, codes };
}
