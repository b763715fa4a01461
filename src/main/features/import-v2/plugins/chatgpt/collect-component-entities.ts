/*
 * Gathers the entities of one message from the code, citation, reference and media extractors into
 * one flat list. Each extractor gets the whole message, and the order of the calls is the order of
 * the result. Nothing is merged or sorted here.
 */
import type { EmbeddedEntity } from "../ai-conversations/embedded-entity.ts";
import { extractChatGptCitations } from "./citation-entities.ts";
import { extractChatGptCodeEntities } from "./code-entities.ts";
import type { ChatGptMessage } from "./export-records.ts";
import {
  extractChatGptFileEntities,
  extractChatGptImageEntities,
  extractChatGptRecordingEntities,
} from "./media-entities.ts";
import { extractChatGptEntityReferences, extractChatGptWebSearchCitations } from "./reference-entities.ts";

export function collectComponentEntities(message: ChatGptMessage): EmbeddedEntity[] {
  return [
    ...extractChatGptCodeEntities(message),
    ...extractChatGptCitations(message),
    ...extractChatGptEntityReferences(message),
    ...extractChatGptWebSearchCitations(message),
    ...extractChatGptImageEntities(message),
    ...extractChatGptFileEntities(message),
    ...extractChatGptRecordingEntities(message),
  ];
}
