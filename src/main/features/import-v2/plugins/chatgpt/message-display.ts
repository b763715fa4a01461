/*
 * Decides whether a message is shown and under which display type its single block appears. The
 * two answers are independent: a hidden message still gets a type.
 */
import { CANVAS_CONTENT } from "./canvas-reader.ts";
import type { ChatGptMessage } from "./export-records.ts";
import { objectPartsOf, plotsOf } from "./message-parts.ts";
import { ChatGptMessageVariant, classifyChatGptMessage } from "./message-variant.ts";

const HIDDEN_VARIANTS: ReadonlySet<ChatGptMessageVariant> = new Set([
  ChatGptMessageVariant.USER_SYSTEM_MESSAGE,
  ChatGptMessageVariant.SYSTEM,
  ChatGptMessageVariant.SYSTEM_HIDDEN,
  ChatGptMessageVariant.ASSISTANT_PLACEHOLDER,
]);

/** Whether a reader of the conversation wants to see it: not what the service and its tools say to each other. */
export function shouldDisplayMessage(message: ChatGptMessage): boolean {
  const { author, content, metadata, recipient } = message;
  // Comes first, so that the flag hides even a tool's picture or a canvas.
  if (metadata.is_visually_hidden_from_conversation) return false;
  // Tool output is shown only for its pictures, whether they stand in the content or were drawn by
  // code.
  if (author.role === "tool") {
    const hasImage = objectPartsOf(content.parts).some(
      ({ content_type }) => content_type === "image_asset_pointer",
    );
    return hasImage || plotsOf(metadata).length > 0;
  }
  const isForTool = author.role === "assistant" && !!recipient && recipient !== "all";
  // A message to a tool is hidden unless its content is a canvas. The recipient "all", or none,
  // means that it is for the reader.
  if (isForTool) return content.content_type === CANVAS_CONTENT;
  return !HIDDEN_VARIANTS.has(classifyChatGptMessage(message));
}

/** What the block of a single message shows itself as. */
export function getMessageBlockType({ author, metadata }: ChatGptMessage): string {
  switch (author.role) {
    case "user":
      return metadata.is_user_system_message ? "user_system_message" : "user_text";
    case "assistant":
      return "assistant_response";
    case "tool":
      // Tools without an entry are named after themselves: "python" gives "tool_python", and an
      // empty or absent name gives "tool_unknown".
      return TOOL_BLOCK_TYPES.get(author.name ?? "") ?? `tool_${author.name || "unknown"}`;
    case "system":
      return "system";
    default:
      return "unknown";
  }
}

const TOOL_BLOCK_TYPES: ReadonlyMap<string, string> = new Map([
  ["web.run", "tool_browsing"],
  ["dalle.text2im", "tool_dalle"],
  ["code_interpreter", "tool_code"],
]);
