import { DOCUMENT_HAS_CHANGED, revisionOf } from "../../../../../shared/projects/document-revision.ts";
import { isInstruction } from "../../../../../shared/projects/is-instruction.ts";
import type { DocumentBlock, DocumentRow } from "../../../../../shared/projects/project-documents.ts";
import type { Outcome } from "../../../../../shared/projects/project-record.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { describeParagraph } from "./describe-paragraph.ts";
import { createBlockUid, deleteBlock, hasBlock, insertBlock, listBlocks } from "./document-blocks.ts";
import type { DocumentRoot } from "./document-root.ts";
import { markInstruction } from "./mark-instruction.ts";

/** Writes only what differs: each paragraph that stays is the same block as before. To be called in a transaction. */
export function replaceBlocks(
  vault: QueryConnection,
  root: DocumentRoot,
  rows: readonly DocumentRow[],
  basis?: string,
): Outcome {
  const blocks = listBlocks(vault, root);
  if (basis !== undefined && basis !== revisionOf(blocks)) {
    return { success: false, error: DOCUMENT_HAS_CHANGED };
  }
  const known = new Map(blocks.map((block) => [block.sourceUid, block]));
  const now = Date.now();
  const written = new Set<string>();
  rows.forEach((row, sequence) => {
    const { sourceUid = "" } = row;
    const block = written.has(sourceUid) ? undefined : known.get(sourceUid);
    if (block) updateBlock(vault, block, { row, sequence, now });
    else {
      const isFree = sourceUid && !written.has(sourceUid) && !hasBlock(vault, root.datastoreId, sourceUid);
      const uid = isFree ? sourceUid : createBlockUid();
      const { markdown = row.content, content = markdown, metadata, isInstruction: isMarked = false } = row;
      if (content === undefined || markdown === undefined) throw new Error("A new paragraph needs a text");
      const described = markInstruction(metadata ?? describeParagraph(markdown), markdown, isMarked);
      const text = { content, markdown, sequence };
      insertBlock(vault, root, { sourceUid: uid, ...text, metadata: JSON.stringify(described) }, now);
    }
    written.add(sourceUid);
  });
  for (const { sourceUid } of blocks) if (!written.has(sourceUid)) deleteBlock(vault, root, sourceUid);
  vault.run("UPDATE block SET mtime = ? WHERE _id = ?", now, root.rootBlockId);
  return { success: true };
}

function updateBlock(
  vault: QueryConnection,
  block: DocumentBlock,
  { row, sequence, now }: { readonly row: DocumentRow; readonly sequence: number; readonly now: number },
): void {
  const markdown = row.markdown ?? row.content ?? block.markdown;
  const content = row.content ?? row.markdown ?? block.content;
  const isSameText = content === block.content && markdown === block.markdown;
  const wasMarked = isInstruction(block.metadata);
  const { isInstruction: isMarked = wasMarked } = row;
  if (isSameText && !row.metadata && isMarked === wasMarked) {
    if (sequence !== block.sequence) {
      vault.run("UPDATE block SET sequence = ? WHERE _id = ?", sequence, block._id);
    }
    return;
  }
  const described = row.metadata ?? { ...block.metadata, ...describeParagraph(markdown) };
  vault.run(
    `UPDATE block SET content = ?, annotations_text = ?, property_text = ?, sequence = ?, mtime = ?, metadata = ?
     WHERE _id = ?`,
    content,
    content,
    markdown,
    sequence,
    now,
    JSON.stringify(markInstruction(described, markdown, isMarked)),
    block._id,
  );
}
