import { isRecord } from "../../../../libs/parse-record.ts";
import type { TelegramMessage } from "./export-records.ts";

/** The parts of a text with formatting are records, the others mere strings. */
export function joinText(text: TelegramMessage["text"]): string {
  if (!Array.isArray(text)) return text ?? "";
  return text.map((part) => String((isRecord(part) ? part.text : part) ?? "")).join("");
}

/** What a message says. Of one without words, what it is. */
export function extractMessageText(message: TelegramMessage): string {
  if (message.text != null) return joinText(message.text) || describeAction(message);
  return (
    describeAction(message) ||
    (message.photo && "<photo>") ||
    (message.file && `<file: ${message.media_type || "unknown"}>`) ||
    message.sticker_emoji ||
    "<message>"
  );
}

function describeAction({ type, action, title, members }: TelegramMessage): string {
  if (type !== "service") return "";
  switch (action) {
    case "create_group":
      return `Created group "${title ?? ""}"`;
    case "invite_members":
      return `Invited ${(members ?? []).join(", ")}`;
    default:
      return `<${action}>`;
  }
}
