import { writeMarkdownPassthrough } from "../../transform/serialize-markdown-passthrough.ts";
import type { ExportedTree } from "../exported-tree.ts";
import type { TextOutput } from "../text-file.ts";
import { type ExportedNote, linkFilesOfRow } from "./link-stored-files.ts";

/** Markdown as it was before it came into the vault. */
export function renderMarkdown({ rows }: ExportedTree, output: TextOutput, note: ExportedNote): void {
  function* link() {
    for (const row of rows) yield linkFilesOfRow(row, note);
  }
  for (const piece of writeMarkdownPassthrough(link())) output.write(piece);
}
