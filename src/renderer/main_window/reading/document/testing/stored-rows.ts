import type { TreeRow } from "../../../../../../shared/data-grid/document-page.ts";
import { type DocumentRow, toDocumentRow } from "../document-row.ts";

type Stored = readonly [
  depth: number,
  content: string,
  metadata?: object,
  minute?: number,
  annotations?: object[],
  annotatedText?: string,
];

/** Blocks as an importer stores them, in the order in which they are read. Their ids begin with 1. */
export function storedRows(blocks: readonly Stored[]): DocumentRow[] {
  const line: number[] = [];
  return blocks.map(([depth, content, metadata = {}, minute = 0, annotations = [], text = ""], index) => {
    line.length = depth;
    line[depth] = index + 1;
    return toDocumentRow({
      _id: index + 1,
      depth,
      content,
      ctime: 1_700_000_000_000 + minute * 60_000,
      sort_path: line.map((id) => `0:${id}`).join("/"),
      annotations_text: text,
      annotations_blocks: JSON.stringify(annotations),
      annotations_marks: "[]",
      metadata: JSON.stringify(metadata),
      is_entry: 0,
    } as Partial<TreeRow> as TreeRow);
  });
}

/** What an importer notes of a turn. */
export function turn(role: string, tags: readonly string[] = [], rest: object = {}): object {
  return {
    entity: { type: "Turn", subtype: role },
    shape: ["chat", "turn", "message", role, ...tags],
    ...rest,
  };
}

/** What an importer notes of what an assistant thought before it answered. */
export const THOUGHTS = turn("assistant", ["thinking"], {
  processed_data: { blockType: "assistant_thinking" },
});
