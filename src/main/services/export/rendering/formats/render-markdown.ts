import { writeMarkdownPassthrough } from "../../transform/serialize-markdown-passthrough.ts";
import type { DocumentRow } from "../../working-database/rows.ts";
import type { ExportedTree } from "../exported-tree.ts";
import type { TextOutput } from "../text-file.ts";
import { linkStoredFiles } from "./link-stored-files.ts";

/** Markdown as it was before it came into the vault. */
export function renderMarkdown({ rows }: ExportedTree, output: TextOutput, filename: string): void {
  const wayUp = "../".repeat(filename.split("/").length - 1);
  for (const piece of writeMarkdownPassthrough(withStoredFiles(rows, wayUp))) output.write(piece);
}

function* withStoredFiles(rows: Iterable<DocumentRow>, wayUp: string) {
  for (const row of rows) yield { ...row, content: linkStoredFiles(row.content, row.metadata, wayUp) };
}
