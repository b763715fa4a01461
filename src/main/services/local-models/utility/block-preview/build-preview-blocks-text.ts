import { MAX_BLOCK_CHARS } from "../../../../../../shared/actions/block-preview-limits.ts";
import type { UiBlock } from "../../../../../../shared/data-grid/ui-block.ts";
import { takeToRead } from "../../../../libs/estimate-tokens.ts";

const ENTITIES: Readonly<Record<string, string>> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;" };

/** Three long ones have room beside each other, in whatever script. */
const MOST_OF_BLOCK = { chars: MAX_BLOCK_CHARS, tokens: 1100 };

export type PreviewBlock = Pick<UiBlock, "sourceUid" | "datasourceName" | "datastoreName" | "content">;

/** What the model reads of the blocks. */
export function buildPreviewBlocksText(blocks: readonly PreviewBlock[]): string {
  return blocks
    .map(({ sourceUid, datasourceName, datastoreName, content }, index) =>
      [
        `<block index="${index + 1}" id="${escapeAttribute(sourceUid)}">`,
        `Source: ${datasourceName} / ${datastoreName}`,
        "Text:",
        takeToRead(content.trim(), MOST_OF_BLOCK).trimEnd(),
        "</block>",
      ].join("\n"),
    )
    .join("\n\n");
}

function escapeAttribute(value: string): string {
  return value.replace(/[&<>"]/g, (character) => ENTITIES[character]!);
}
