/*
 * Turns one ChatGPT message into the description stored with its block: a turn entity, a shape and
 * a set of property flags. The classifier picks a variant, which goes into the entity and also
 * selects the shape from a fixed table, so the two can't disagree. The subtype follows from the
 * author's role, while the flags combine what the message's own parts hold with the attachments
 * that the caller passes in. Nothing is kept from one message to the next.
 */
import { EntityType } from "../../shared/vocabulary/entity-type.ts";
import type { PropertyFlags } from "../../shared/vocabulary/property-flags.ts";
import { ChatShapes, type Shape } from "../../shared/vocabulary/shapes.ts";
import type { BlockEntity } from "../ai-conversations/conversation-vocabulary.ts";
import type { EmbeddedEntity } from "../ai-conversations/embedded-entity.ts";
import { collectComponentEntities } from "./collect-component-entities.ts";
import type { ChatGptMessage } from "./export-records.ts";
import { exportTime } from "./export-time.ts";
import { objectPartsOf } from "./message-parts.ts";
import { type ChatGptMessageVariant, classifyChatGptMessage } from "./message-variant.ts";

export interface TurnDescription {
  readonly entity: BlockEntity;
  readonly shape: Shape;
  readonly propertyFlags: PropertyFlags;
  /** Absent when there are none. */
  readonly component_entities?: readonly EmbeddedEntity[];
}

const { user, assistant, system, tool } = ChatShapes.turn.message;

/**
 * The Record type makes the compiler demand a shape for every variant, so a variant added to
 * ChatGptMessageVariant needs its entry here. Its lookup therefore needs no fallback.
 */
const MESSAGE_SHAPES: Readonly<Record<ChatGptMessageVariant, Shape>> = {
  user: user(),
  "user-multimodal": user(["multimodal"]),
  "user-system-message": ["chat", "turn", "message", "user-system"],
  system: system(),
  "system-hidden": system(["hidden"]),
  assistant: assistant(),
  "assistant-search-reasoning": assistant(["search-reasoning"]),
  "assistant-dalle-request": assistant(["dalle-request"]),
  "assistant-code-request": assistant(["code-request"]),
  "assistant-tool-call": assistant(["tool-call"]),
  "assistant-thinking": assistant(["thinking"]),
  "assistant-placeholder": assistant(["placeholder"]),
  "assistant-with-citations": assistant(["with-citations"]),
  "assistant-with-code": assistant(["with-code"]),
  "tool-web-search": tool(["web-search"]),
  "tool-web-search-results": tool(["web-search", "results"]),
  "tool-dalle-result": tool(["dalle", "result"]),
  "tool-code-execution": tool(["code-execution"]),
  "tool-file-search": tool(["file-search"]),
  "tool-canvas": tool(["canvas"]),
  "tool-generic": tool(),
  unknown: ["chat", "turn", "message", "unknown"],
};

/** What a message is, for the metadata of its block. */
export function extractTurnEntity(
  message: ChatGptMessage,
  conversationId: string,
  attachments: readonly { readonly mimeType?: string | null }[] = [],
): TurnDescription {
  const { author, metadata } = message;
  const variant = classifyChatGptMessage(message);
  // Code counts only as a part of its own with the content type "code". The words of other parts
  // aren't searched for it.
  const code = objectPartsOf(message.content.parts).filter(({ content_type }) => content_type === "code");
  // Parts without a language drop out, and repeats collapse in order of first use: python, none,
  // python, sql gives ["python", "sql"].
  const codeLanguages = [...new Set(code.map(({ language }) => language).filter(Boolean))];
  const component_entities = collectComponentEntities(message);
  // Spreading false adds nothing, so an empty list leaves component_entities out altogether,
  // whereas code_languages stays as a key that holds undefined.
  return {
    entity: {
      type: EntityType.Turn,
      subtype: subtypeOf(message),
      variant,
      properties: {
        conversation_id: conversationId,
        // The sequence of the block tells its place.
        turn_index: -1,
        role: author.role,
        timestamp: exportTime(message.create_time).toISOString(),
        model: metadata.model_slug ?? undefined,
        tokens: {},
        has_code_blocks: code.length > 0,
        code_languages: codeLanguages.length > 0 ? codeLanguages : undefined,
        platform: "chatgpt",
      },
    },
    shape: MESSAGE_SHAPES[variant],
    propertyFlags: propertyFlagsOf(message, code.length > 0, attachments),
    ...(component_entities.length > 0 && { component_entities }),
  };
}

function subtypeOf({ author, metadata }: ChatGptMessage): string {
  if (author.role !== "tool") return author.role;
  // Queries without result groups mark the search being asked for. An empty array of groups is
  // truthy, so it already makes the message a result, as does any tool name but "web.run".
  const isRequest =
    author.name === "web.run" && metadata.search_model_queries && !metadata.search_result_groups;
  return isRequest ? "tool-request" : "tool-result";
}

function propertyFlagsOf(
  { content }: ChatGptMessage,
  hasCodeBlock: boolean,
  attachments: readonly { readonly mimeType?: string | null }[],
): PropertyFlags {
  const hasPart = (type: string) =>
    objectPartsOf(content.parts).some(({ content_type }) => content_type === type);
  // A null or missing mimeType yields undefined here, which some() takes as no match.
  const hasAttached = (family: string) => attachments.some(({ mimeType }) => mimeType?.startsWith(family));
  const media = {
    hasImage: hasPart("image_asset_pointer"),
    hasAudio: hasPart("audio_transcription"),
    hasVideo: hasAttached("video/"),
    hasDocument: hasAttached("application/"),
  };
  // Media among the parts count even when the caller passes no attachments. The other way round,
  // an attached "image/png" sets this flag but not hasImage, which looks at parts alone.
  const hasAttachments = attachments.length > 0 || Object.values(media).includes(true);
  return { ...media, hasAttachments, hasCodeBlock, hasLink: false };
}
