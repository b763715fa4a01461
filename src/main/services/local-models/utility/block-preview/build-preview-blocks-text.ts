import type { UiBlock } from "../../../../../../shared/data-grid/ui-block.ts";
import { estimateTokens } from "../../../../libs/estimate-tokens.ts";
import { NOTHING_READS_ON } from "../../../vault-query/reading/tell-part.ts";
import {
  beginningsOf,
  type Telling,
  tellBeginning,
  tellWithinRoom,
} from "../../../vault-query/reading/tell-within-room.ts";

const ENTITIES: Readonly<Record<string, string>> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;" };

export type PreviewBlock = Pick<UiBlock, "sourceUid" | "datasourceName" | "datastoreName" | "content">;

/** What the model reads of the blocks, which share its room. */
export function buildPreviewBlocksText(blocks: readonly PreviewBlock[], mostTokens: number): string {
  return tellWithinRoom(blocks.map(toTelling), mostTokens)
    .map(({ text }) => text)
    .join("\n\n");
}

function toTelling(block: PreviewBlock, index: number): Telling {
  const { sourceUid, datasourceName, datastoreName } = block;
  const write = (text: string) =>
    [
      `<block index="${index + 1}" id="${escapeAttribute(sourceUid)}">`,
      `Source: ${datasourceName} / ${datastoreName}`,
      "Text:",
      text,
      "</block>",
    ].join("\n");
  const tokensAround = estimateTokens(write(""));
  const beginnings = beginningsOf(block.content.trim(), () => NOTHING_READS_ON);
  return (mostTokens) => ({ text: write(tellBeginning(beginnings, mostTokens - tokensAround).text) });
}

function escapeAttribute(value: string): string {
  return value.replace(/[&<>"]/g, (character) => ENTITIES[character]!);
}
