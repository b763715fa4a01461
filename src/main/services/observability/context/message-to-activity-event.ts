/*
 * Turns a stored message into an event of the activity feed. The content is first reduced to plain
 * text, which then serves both the shortened summary and the full input or output.
 */
import type { ActivityEvent } from "../../../../../shared/observability/thread-activity-feed.ts";
import { isRecord } from "../../../../../shared/values.ts";
import type { MessageEventRow } from "./activity-rows.ts";
import { parseJson } from "./parse-json.ts";
import { textOrUndefined } from "./read-fields.ts";

const PREVIEW_CHARS = 120;

export function messageToActivityEvent({ id, role, content, created_at }: MessageEventRow): ActivityEvent {
  const text = readText(content);
  // A text of 120 characters stays whole, and one of 121 becomes its first 120 and three dots.
  const contentPreview = text.length > PREVIEW_CHARS ? `${text.slice(0, PREVIEW_CHARS)}...` : text;
  // Any other role is shown as an assistant message, but only a real assistant's text becomes
  // output. The metadata keeps the role as it was stored.
  const isQuestion = role === "user";
  return {
    id,
    type: isQuestion ? "user_message" : "assistant_message",
    timestamp: created_at,
    summary: `${isQuestion ? "User" : "Assistant"}: ${contentPreview}`,
    status: "success",
    depth: 0,
    metadata: { type: "message", role, contentPreview },
    ...(isQuestion && { input: text }),
    ...(role === "assistant" && { output: text }),
  };
}

/** Messages are kept as a text, or as a list of typed parts. */
function readText(content: string): string {
  const message = parseJson(content);
  if (typeof message === "string") return message;
  // Text that is no JSON, an empty list and any other JSON value are shown as they were stored.
  if (!Array.isArray(message) || message.length === 0) return content;
  // Parts of another type are dropped: ["Hi", {"type":"image"}, {"type":"text","text":"you"}]
  // gives "Hi you".
  const texts = message.flatMap((part: unknown) => {
    if (typeof part === "string") return part;
    return isRecord(part) && part.type === "text" ? (textOrUndefined(part.text) ?? "") : [];
  });
  return texts.join(" ");
}
