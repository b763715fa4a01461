/*
 * Builds a new registry with the three Markdown templates on each call, so what one caller
 * registers later does not reach another.
 */
import { CONVERSATION_TEMPLATE } from "./conversation-template.ts";
import { DOCUMENT_TEMPLATE, FALLBACK_TEMPLATE } from "./document-template.ts";
import { MarkdownProjectionRegistry } from "./markdown-projection-registry.ts";

export function createDefaultProjectionRegistry(): MarkdownProjectionRegistry {
  const registry = new MarkdownProjectionRegistry();
  for (const template of [CONVERSATION_TEMPLATE, DOCUMENT_TEMPLATE, FALLBACK_TEMPLATE]) {
    registry.register(template);
  }
  return registry;
}
