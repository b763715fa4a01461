import { unprotectText } from "../../../../../../shared/markdown/protected-text.ts";
import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import { protectSections, withoutSections } from "../../parsing/markdown/claude-sections.ts";
import { firstLine } from "../../shared/first-line.ts";
import { blockifyTurnText, type TurnText } from "../ai-conversations/blockify-turn-text.ts";

/** Marks a text whose signs mean themselves. */
export const AS_IT_STANDS = { author_role: "user" };

type ClaudeText = Omit<TurnText, "datasource">;

/** Older answers hold thoughts and artifacts between tags. Each of them stays in one piece. */
export async function blockifyClaudeText(turn: ClaudeText): Promise<PluginBlockOutput[]> {
  const text = turn.role === "assistant" ? protectSections(turn.text) : turn.text;
  const blocks = await blockifyTurnText({ ...turn, text, datasource: "claude" });
  return text === turn.text ? blocks : blocks.map(unprotectBlock);
}

function unprotectBlock({ content, metadata, ...block }: PluginBlockOutput): PluginBlockOutput {
  const { rawContent } = metadata ?? {};
  const ownSource = typeof rawContent === "string" && { rawContent: unprotectText(rawContent) };
  return { ...block, content: unprotectText(content), metadata: { ...metadata, ...ownSource } };
}

/** The blocks of thoughts and attached files, which are no turn's own text. Without markdown it is shown as it stands. */
export async function blockifyPart(turn: ClaudeText, blockType: string): Promise<PluginBlockOutput[]> {
  const blocks = await blockifyTurnText({ ...turn, datasource: "claude" });
  return blocks.map(({ metadata, ...block }) => {
    const { shape: _, ...own } = metadata ?? {};
    const facts = { blockType, datasource: "claude", ...(turn.role === "user" && AS_IT_STANDS) };
    return { ...block, metadata: { ...own, processed_data: facts } };
  });
}

/** How an answer shows itself where there is room for one line. */
export const summarize = (text: string): string => firstLine(withoutSections(text)) || firstLine(text);
