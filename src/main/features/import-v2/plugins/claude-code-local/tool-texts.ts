import { isRecord } from "../../../../../../shared/values.ts";
import { firstText } from "../local-ai/conversation-accumulator.ts";

/** Stands for one, as pictures are not stored. */
export const PICTURE = "[Image]";

/** What a tool was asked to do, one line for each thing it was told. Nothing of it is left out. */
export function summarizeToolInput(toolName: string, input: unknown): string {
  if (!isRecord(input)) return formatValue(input) || toolName;
  const entries = Object.entries(input).filter(([, value]) => value !== null && value !== undefined);
  const [first, ...others] = entries;
  if (!first) return toolName;
  // A command says by itself what it is.
  if (others.length === 0) return formatValue(first[1]) || toolName;
  return entries.map(([name, value]) => `${name}: ${formatValue(value)}`).join("\n");
}

/** The text of what a tool gave back, which can be a list. */
export function collectText(content: unknown): string {
  if (typeof content === "string") return content;
  if (!Array.isArray(content)) return "";
  return content.map(textOfBlock).filter(Boolean).join("\n");
}

function textOfBlock(block: unknown): string {
  if (typeof block === "string") return block;
  if (!isRecord(block)) return "";
  return block.type === "image" ? PICTURE : (firstText(block.text) ?? "");
}

function formatValue(value: unknown): string {
  if (value === undefined || value === null) return "";
  return typeof value === "string" ? value : JSON.stringify(value, null, 2);
}
