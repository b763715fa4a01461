import { isRecord } from "../../../../../../../shared/values.ts";

/** The text of what is kept of a message, without pictures, files, calls of tools and what a model thought. */
export function messageContentToText(content: unknown): string {
  if (typeof content === "string") return content;
  if (Array.isArray(content)) return content.map(partToText).join("");
  if (!isRecord(content)) return "";
  if (content.format === 2 && Array.isArray(content.parts)) return content.parts.map(partToText).join("");
  return partToText(content);
}

function partToText(part: unknown): string {
  if (typeof part === "string") return part;
  if (!isRecord(part) || part.type === "reasoning") return "";
  return [part.text, part.content].find((text) => typeof text === "string") ?? "";
}
