import { isRecord } from "../../../../../shared/values.ts";

/** What a message says, without its pictures and whatever else isn't text. */
export function flattenContentText(content: unknown): string {
  if (typeof content === "string") return content;
  if (!Array.isArray(content)) return JSON.stringify(content) ?? "";
  return content.map(readText).filter(Boolean).join("\n");
}

function readText(item: unknown): string {
  if (typeof item === "string") return item;
  return isRecord(item) && typeof item.text === "string" ? item.text : "";
}
