import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { OffsetContent } from "../framework/offset-content.ts";
import type { WriteBlockRow } from "../framework/write-block-row.ts";
import type { TypeIdResolver } from "./type-id-resolver.ts";

type Typed = { readonly type: string };

/** What stands in `annotations_text`, `annotations_blocks` and `annotations_marks`, in this order. */
export function annotationColumns({ content, offset_content }: WriteBlockRow): [string, string, string] {
  if (!offset_content) return [content, "[]", "[]"];
  const { text, blocks, marks } = offset_content;
  return [text, toJsonList(blocks), toJsonList(marks)];
}

/** Notes which types of annotations a block has, each once. */
export function insertBlockAnnotations(
  vault: QueryConnection,
  typeIds: TypeIdResolver,
  rowId: number,
  offsetContent: OffsetContent | undefined,
): void {
  if (!offsetContent) return;
  for (const type of typesOf(offsetContent.blocks)) {
    const typeId = typeIds.getOrCreateTypeIdSync(vault, "annotation_block_types", type);
    vault.run("INSERT INTO annotation_block_index (block, type) VALUES (?, ?)", rowId, typeId);
  }
  for (const type of typesOf(offsetContent.marks)) {
    const typeId = typeIds.getOrCreateTypeIdSync(vault, "annotation_mark_types", type);
    vault.run("INSERT INTO annotation_mark_index (block, type) VALUES (?, ?)", rowId, typeId);
  }
}

export function deleteBlockAnnotations(vault: QueryConnection, rowId: number): void {
  vault.run("DELETE FROM annotation_block_index WHERE block = ?", rowId);
  vault.run("DELETE FROM annotation_mark_index WHERE block = ?", rowId);
}

function typesOf(annotations: readonly Typed[]): Iterable<string> {
  return annotations.length === 0 ? [] : new Set(annotations.map(({ type }) => type));
}

function toJsonList(annotations: readonly Typed[]): string {
  return annotations.length === 0 ? "[]" : JSON.stringify(annotations);
}
