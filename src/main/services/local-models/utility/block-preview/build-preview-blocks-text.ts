import { MAX_BLOCK_CHARS } from "../../../../../../shared/actions/block-preview-limits.ts";
import type { UiBlock } from "../../../../../../shared/data-grid/ui-block.ts";
import { cutText } from "./cut-text.ts";

const ENTITIES: Readonly<Record<string, string>> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;" };

export type PreviewBlock = Pick<UiBlock, "sourceUid" | "datasourceName" | "datastoreName" | "content">;

/** What the model reads of the blocks. */
export function buildPreviewBlocksText(blocks: readonly PreviewBlock[]): string {
  return blocks
    .map(({ sourceUid, datasourceName, datastoreName, content }, index) =>
      [
        `<block index="${index + 1}" id="${escapeAttribute(sourceUid)}">`,
        `Source: ${datasourceName} / ${datastoreName}`,
        "Text:",
        cutText(content, MAX_BLOCK_CHARS),
        "</block>",
      ].join("\n"),
    )
    .join("\n\n");
}

function escapeAttribute(value: string): string {
  return value.replace(/[&<>"]/g, (character) => ENTITIES[character]!);
}
