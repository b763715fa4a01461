/*
 * Turns a request into the single user message of a turn, text first and then its pictures, and
 * wraps it as the stream that the library takes for a prompt.
 */
import { readFile } from "node:fs/promises";
import type { SDKUserMessage } from "@anthropic-ai/claude-agent-sdk";
import type { LocalImageInput } from "../../prompt/build-local-image-inputs.ts";
import { composeExternalTurnPrompt } from "../../prompt/compose-external-turn-prompt.ts";
import type { ExternalTurnRequest } from "../../runtime/external-turn-request.ts";

type ContentBlocks = Exclude<SDKUserMessage["message"]["content"], string>;

const MEDIA_TYPES = {
  "image/png": "image/png",
  "image/jpeg": "image/jpeg",
  "image/jpg": "image/jpeg",
  "image/gif": "image/gif",
  "image/webp": "image/webp",
} as const;

/** The one message of a turn: its text, and the pictures that Claude can read. */
export async function buildClaudePrompt(
  request: ExternalTurnRequest,
): Promise<AsyncIterable<SDKUserMessage>> {
  const text = composeExternalTurnPrompt(request);
  // Pictures keep the order of the request. One file that can't be read rejects the whole prompt.
  const images = await Promise.all((request.attachmentInputs ?? []).map(readImage));
  const content: ContentBlocks = [{ type: "text", text }, ...images.flat()];
  return streamOf({ type: "user", message: { role: "user", content }, parent_tool_use_id: null });
}

async function readImage({ type, mimeType, path }: LocalImageInput): Promise<ContentBlocks> {
  // "IMAGE/JPG" is looked up in lower case and sent as "image/jpeg". A type outside the table,
  // such as "image/svg+xml", gives an empty list, which flat() removes without a word.
  const mediaType = MEDIA_TYPES[mimeType.toLowerCase() as keyof typeof MEDIA_TYPES];
  if (type !== "local_image" || !mediaType) return [];
  const data = await readFile(path, "base64");
  return [{ type: "image", source: { type: "base64", media_type: mediaType, data } }];
}

async function* streamOf(message: SDKUserMessage) {
  yield message;
}
