import type { ProjectionNote } from "../../pipeline/markdown-projection-summary.ts";
import type { FootnoteDefinition } from "../../pipeline/stage-metadata.ts";
import type { DocumentRow } from "../../working-database/rows.ts";
import type { TextOutput } from "../text-file.ts";
import type { MarkdownProjectionContext } from "./markdown-projection-context.ts";
import { MarkdownWriter } from "./markdown-writer.ts";
import type { PlannedProjection } from "./plan-markdown-projection.ts";
import { buildProjectionFrontmatter } from "./projection-frontmatter.ts";

const MOST_NOTES = 1000;
const FOOTNOTE_MARGIN = "    ";

/** Gives what the document can't show as it was. */
export function renderMarkdownProjectionTree(
  plan: PlannedProjection,
  output: TextOutput,
  { includeFrontmatter }: { readonly includeFrontmatter: boolean },
): readonly ProjectionNote[] {
  const { context, template, root, rootMetadata, tree } = plan;
  if (includeFrontmatter) {
    output.write(buildProjectionFrontmatter({ context, templateId: template.id, root, rootMetadata }));
  }
  const document = new MarkdownWriter(output);
  template.render({ ...plan, tree: { ...tree, rows: noteLosses(tree.rows, context, document) } }, document);
  writeFootnotes(tree.footnotes, document);
  if (context.options.includeLossinessReport) writeLossinessReport(document);
  return document.notes;
}

/** Of a huge archive, the first ones tell what it is about. */
function* noteLosses(
  rows: Iterable<DocumentRow>,
  { renderBlock }: MarkdownProjectionContext,
  document: MarkdownWriter,
): Generator<DocumentRow> {
  for (const row of rows) {
    if (row.lossiness_score && document.notes.length < MOST_NOTES) {
      for (const { code, message } of renderBlock(row._id).notes) document.note(code, message, row._id);
    }
    yield row;
  }
}

function writeFootnotes(footnotes: readonly FootnoteDefinition[], document: MarkdownWriter): void {
  if (footnotes.length === 0) return;
  document.gap();
  for (const { id, content } of footnotes) document.write(content, FOOTNOTE_MARGIN, `[^${id}]: `);
}

function writeLossinessReport(document: MarkdownWriter): void {
  if (document.notes.length === 0) return;
  document.gap();
  document.write("## What this document can’t show");
  document.gap();
  for (const { code, message, blockId } of document.notes) {
    document.write(`- ${message} (${code}, block ${blockId})`);
  }
}
