/*
 * Sorts a message into exactly one variant, first by the role of its author and then by checks on
 * its tool name, recipient, metadata and content. Within a role the first check that fits wins, so
 * the order of the checks is part of the result. The functions only read the message and keep no
 * state. Whatever fits no special case ends in the plain variant of its role, or in "unknown" if
 * the role itself is unfamiliar.
 */
import type { ChatGptMessage } from "./export-records.ts";
import {
  hasCitations,
  hasCodeFence,
  hasDalleImagePart,
  hasSearchResults,
  isCodeToolName,
  isDalleToolName,
  isEmptyParts,
  isWebToolName,
  joinTextParts,
} from "./message-parts.ts";

/**
 * `as const` keeps the values as literals, so the type of the same name below is the union of
 * these strings and grows with each entry added here.
 */
export const ChatGptMessageVariant = {
  USER: "user",
  USER_MULTIMODAL: "user-multimodal",
  /** The user's custom instructions, which the service puts before each conversation. */
  USER_SYSTEM_MESSAGE: "user-system-message",
  SYSTEM: "system",
  SYSTEM_HIDDEN: "system-hidden",
  ASSISTANT: "assistant",
  ASSISTANT_SEARCH_REASONING: "assistant-search-reasoning",
  ASSISTANT_DALLE_REQUEST: "assistant-dalle-request",
  ASSISTANT_CODE_REQUEST: "assistant-code-request",
  ASSISTANT_TOOL_CALL: "assistant-tool-call",
  ASSISTANT_THINKING: "assistant-thinking",
  /** Empty, while the assistant waits for a tool. */
  ASSISTANT_PLACEHOLDER: "assistant-placeholder",
  ASSISTANT_WITH_CITATIONS: "assistant-with-citations",
  ASSISTANT_WITH_CODE: "assistant-with-code",
  TOOL_WEB_SEARCH: "tool-web-search",
  TOOL_WEB_SEARCH_RESULTS: "tool-web-search-results",
  TOOL_DALLE_RESULT: "tool-dalle-result",
  TOOL_CODE_EXECUTION: "tool-code-execution",
  TOOL_FILE_SEARCH: "tool-file-search",
  TOOL_CANVAS: "tool-canvas",
  TOOL_GENERIC: "tool-generic",
  UNKNOWN: "unknown",
} as const;

export type ChatGptMessageVariant = (typeof ChatGptMessageVariant)[keyof typeof ChatGptMessageVariant];

/** What kind of message it is: its blocks and its shape depend on that. */
export function classifyChatGptMessage(message: ChatGptMessage): ChatGptMessageVariant {
  switch (message.author.role) {
    case "user":
      return classifyUserMessage(message);
    case "system":
      return classifySystemMessage(message);
    case "tool":
      return detectChatGptToolVariant(message);
    case "assistant":
      return detectChatGptAssistantVariant(message);
    // An unfamiliar role, such as "critic", gives a variant instead of an error, so one odd
    // message can't stop the caller.
    default:
      return ChatGptMessageVariant.UNKNOWN;
  }
}

export function classifyUserMessage({ content, metadata }: ChatGptMessage): ChatGptMessageVariant {
  // Both conditions must hold, and the flag must be exactly `true`: with "yes" the message falls
  // through to a plain user message.
  if (content.content_type === "user_editable_context" && metadata.is_user_system_message === true) {
    return ChatGptMessageVariant.USER_SYSTEM_MESSAGE;
  }
  return content.content_type === "multimodal_text"
    ? ChatGptMessageVariant.USER_MULTIMODAL
    : ChatGptMessageVariant.USER;
}

export function classifySystemMessage({ metadata }: ChatGptMessage): ChatGptMessageVariant {
  // Any truthy value hides it here, unlike the strict comparison for user messages.
  return metadata.is_visually_hidden_from_conversation
    ? ChatGptMessageVariant.SYSTEM_HIDDEN
    : ChatGptMessageVariant.SYSTEM;
}

export function detectChatGptToolVariant({
  author,
  content,
  metadata,
}: ChatGptMessage): ChatGptMessageVariant {
  const { name } = author;
  // Asked before the image check, so a web tool stays a web search even if its answer contains a
  // picture.
  if (isWebToolName(name)) {
    return hasSearchResults(metadata)
      ? ChatGptMessageVariant.TOOL_WEB_SEARCH_RESULTS
      : ChatGptMessageVariant.TOOL_WEB_SEARCH;
  }
  // The content can decide as well as the name: a tool with another name, even a code tool, counts
  // as an image result if it brings a DALL-E picture.
  const bringsImage = content.content_type === "multimodal_text" && hasDalleImagePart(content.parts);
  if (isDalleToolName(name) || bringsImage) return ChatGptMessageVariant.TOOL_DALLE_RESULT;
  if (isCodeToolName(name)) return ChatGptMessageVariant.TOOL_CODE_EXECUTION;
  if (name === "myfiles_browser") return ChatGptMessageVariant.TOOL_FILE_SEARCH;
  // The dot is required, so "canmore" alone is generic, as is a tool whose name is null.
  return name?.startsWith("canmore.")
    ? ChatGptMessageVariant.TOOL_CANVAS
    : ChatGptMessageVariant.TOOL_GENERIC;
}

export function detectChatGptAssistantVariant(message: ChatGptMessage): ChatGptMessageVariant {
  const { content, metadata, recipient } = message;
  // The recipient goes before all content checks: "```" sent to "dalle.text2im" is an image
  // request, not a message with code.
  if (recipient && recipient !== "all") return classifyToolRequest(recipient);
  if (metadata.reasoning_status === "is_reasoning") {
    // A missing list and an empty one both mean thinking without a search.
    return metadata.search_queries?.length
      ? ChatGptMessageVariant.ASSISTANT_SEARCH_REASONING
      : ChatGptMessageVariant.ASSISTANT_THINKING;
  }
  // `end_turn` may be false, null or absent here. A finished message without text isn't a
  // placeholder and goes on to the checks below.
  if (message.end_turn !== true && isEmptyParts(content.parts)) {
    return ChatGptMessageVariant.ASSISTANT_PLACEHOLDER;
  }
  // Citations win over code: a message that has both is classed by its citations.
  if (hasCitations(metadata)) return ChatGptMessageVariant.ASSISTANT_WITH_CITATIONS;
  return content.content_type === "text" && hasCodeFence(joinTextParts(content.parts))
    ? ChatGptMessageVariant.ASSISTANT_WITH_CODE
    : ChatGptMessageVariant.ASSISTANT;
}

function classifyToolRequest(recipient: string): ChatGptMessageVariant {
  // The same variant as reasoning with search queries, so it alone doesn't tell whether the
  // message was addressed to a tool.
  if (isWebToolName(recipient)) return ChatGptMessageVariant.ASSISTANT_SEARCH_REASONING;
  if (isDalleToolName(recipient)) return ChatGptMessageVariant.ASSISTANT_DALLE_REQUEST;
  return isCodeToolName(recipient)
    ? ChatGptMessageVariant.ASSISTANT_CODE_REQUEST
    : ChatGptMessageVariant.ASSISTANT_TOOL_CALL;
}
