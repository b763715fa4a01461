import { EntityType } from "../../shared/vocabulary/entity-type.ts";
import type { EmbeddedEntity } from "../ai-conversations/embedded-entity.ts";
import type { ChatGptMessage } from "./export-records.ts";
import { exportTime } from "./export-time.ts";

type FoundCitation = Pick<EmbeddedEntity, "entity_subtype" | "placement" | "position_in_content"> & {
  readonly properties: EmbeddedEntity["entity_properties"];
};

/** The sources that a message names in its metadata. */
export function extractChatGptCitations(message: ChatGptMessage): EmbeddedEntity[] {
  const accessed_at = exportTime(message.create_time).toISOString();
  const found = [...findSearchResults(message), ...findReferences(message), ...findWebPages(message)];
  return found.map(({ properties, ...place }, index) => ({
    component_id: `citation-${index}`,
    entity_type: EntityType.Citation,
    entity_properties: { ...properties, accessed_at },
    relationship: "citation",
    role: "citation",
    source: "metadata",
    ...place,
  }));
}

function findSearchResults({ metadata }: ChatGptMessage): FoundCitation[] {
  const groups = metadata.search_result_groups ?? [];
  return groups
    .flatMap(({ entries, results }) => (entries?.length ? entries : results) ?? [])
    .map(({ title, author, url, pub_date, domain, snippet }) => ({
      entity_subtype: "article",
      placement: "appended",
      properties: {
        title: title || "Untitled",
        author: author || undefined,
        source_url: url || undefined,
        source_type: "article",
        publication_date: pub_date || undefined,
        publisher: domain || undefined,
        tags: ["web-search", "chatgpt"],
        notes: snippet || undefined,
      },
    }));
}

function findReferences({ metadata }: ChatGptMessage): FoundCitation[] {
  return (metadata.content_references ?? []).map(({ matched_text, type, start_idx }) => ({
    entity_subtype: "document",
    placement: "inline",
    position_in_content: start_idx,
    properties: {
      title: matched_text || "Inline Citation",
      source_type: "other",
      tags: ["inline-citation", "chatgpt"],
      notes: `Type: ${type || "unknown"}`,
    },
  }));
}

function findWebPages({ metadata }: ChatGptMessage): FoundCitation[] {
  return (metadata.citations ?? []).flatMap(({ start_ix, metadata: page }) => {
    if (page?.type !== "webpage") return [];
    return {
      entity_subtype: "article",
      placement: "inline",
      position_in_content: start_ix,
      properties: {
        title: page.title || "Untitled",
        source_url: page.url || undefined,
        source_type: "article",
        publication_date: page.pub_date || undefined,
        tags: ["direct-citation", "chatgpt"],
        notes: page.text || undefined,
      },
    };
  });
}
