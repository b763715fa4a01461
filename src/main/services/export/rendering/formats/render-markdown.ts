import { parseRecord } from "../../../../../../shared/values.ts";
import { relinkText } from "../../transform/relink-text.ts";
import { writeMarkdownPassthrough } from "../../transform/serialize-markdown-passthrough.ts";
import type { DocumentRow } from "../../working-database/rows.ts";
import type { ExportedTree } from "../exported-tree.ts";
import type { LinkTargets } from "../links/link-targets.ts";
import type { TextOutput } from "../text-file.ts";

const MAY_LINK = /\[|<img\s/i;
const NAMES_FILES = '"resource_uri"';

/** Markdown as it was before it came into the vault. */
export function renderMarkdown({ root, rows }: ExportedTree, output: TextOutput, targets: LinkTargets): void {
  function* relink() {
    for (const row of rows) yield relinkRow(row, root._id, targets);
  }
  for (const piece of writeMarkdownPassthrough(relink())) output.write(piece);
}

/** Callouts are written from what they were. */
function relinkRow(row: DocumentRow, rootId: number, targets: LinkTargets): DocumentRow {
  if (!MAY_LINK.test(row.content) && !row.metadata?.includes('"rawContent"')) return row;
  // To parse a text takes long.
  if (!row.metadata?.includes(NAMES_FILES) && !targets.hasMovedPages) return row;
  const metadata = parseRecord(row.metadata) ?? {};
  const block = { rootId, metadata, content: row.content };
  const text = relinkText(block, (written) => targets.findInPlace(written, block));
  return metadata.blockType === "callout" && typeof metadata.rawContent === "string"
    ? { ...row, metadata: JSON.stringify({ ...metadata, rawContent: text }) }
    : { ...row, content: text };
}
