/*
 * Turns the code in a message into snippet entities. A text part is searched for fenced blocks,
 * while an object part of the type code counts as one executable snippet as a whole. Both come out
 * of findCode in the same small shape, from which the tags and the description are then made.
 */
import { EntityType } from "../../shared/vocabulary/entity-type.ts";
import type { EmbeddedEntity } from "../ai-conversations/embedded-entity.ts";
import type { ChatGptMessage } from "./export-records.ts";
import { exportTime } from "./export-time.ts";
import { extractCodeBlocks } from "./extract-code-blocks.ts";
import { isObjectPart, type MessagePart } from "./message-parts.ts";

interface FoundCode {
  readonly language: string;
  readonly isExecutable: boolean;
  /**
   * Counted from the start of its own part, not of the message. Executable code has none.
   */
  readonly position?: number;
}

/** The code itself stays in the text of the block. */
export function extractChatGptCodeEntities({ content, create_time }: ChatGptMessage): EmbeddedEntity[] {
  const created_at = exportTime(create_time).toISOString();
  // Numbered across the parts: two fences in the first and a code part after it give code-0,
  // code-1 and code-2.
  return (content.parts ?? [])
    .flatMap(findCode)
    .map(({ language, isExecutable, position }, index) => ({
      component_id: `code-${index}`,
      entity_type: EntityType.Snippet,
      entity_subtype: "markdown-code-block",
      entity_properties: {
        language,
        created_at,
        tags: [isExecutable ? "executable" : "markdown", "chatgpt"],
        description: isExecutable
          ? `Executable ${language} code from ChatGPT`
          : `${language} code block from ChatGPT`,
        is_executable: isExecutable,
      },
      relationship: "code_block",
      placement: "inline",
      role: "code",
      position_in_content: position,
      source: "content",
    }));
}

function findCode(part: MessagePart): FoundCode[] {
  if (typeof part === "string") {
    return extractCodeBlocks(part).map(({ language, startIndex }) => ({
      language,
      isExecutable: false,
      position: startIndex,
    }));
  }
  return isObjectPart(part) && part.content_type === "code"
    ? [{ language: part.language || "text", isExecutable: true }]
    : [];
}
