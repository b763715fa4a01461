/*
 * Collects what a message cites from three places in its metadata: search results, content
 * references and direct citations of web pages. Each finder returns only the part of an entity
 * that differs by its source. extractChatGptCitations joins the three lists, numbers them and adds
 * the fields that they share. A list that is missing counts as empty, so a message without sources
 * gives an empty array.
 */
import { EntityType } from "../../shared/vocabulary/entity-type.ts";
import type { EmbeddedEntity } from "../ai-conversations/embedded-entity.ts";
import type { ChatGptMessage } from "./export-records.ts";
import { exportTime } from "./export-time.ts";
import { describePage, findCitedPages, findOldMarks, keyOf } from "./web-pages.ts";

type FoundCitation = Pick<EmbeddedEntity, "entity_subtype" | "placement" | "position_in_content"> & {
  readonly properties: EmbeddedEntity["entity_properties"];
};

/** The sources that a message names in its metadata. */
export function extractChatGptCitations(message: ChatGptMessage): EmbeddedEntity[] {
  const accessed_at = exportTime(message.create_time).toISOString();
  const found = [...findSearchResults(message), ...findReferences(message), ...findWebPages(message)];
  // The index runs over the joined list: after two search results the first reference becomes
  // citation-2. Another order of the finders would thus change the ids.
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
    .map((page) => ({
      entity_subtype: "article",
      placement: "appended",
      properties: {
        ...describePage({ page, key: keyOf(page.ref_id) }),
        author: page.author || undefined,
        publisher: page.domain || undefined,
        tags: ["web-search", "chatgpt"],
      },
    }));
}

function findReferences({ metadata }: ChatGptMessage): FoundCitation[] {
  return (metadata.content_references ?? []).flatMap((reference): FoundCitation[] => {
    const { matched_text, type, start_idx } = reference;
    const place = {
      entity_subtype: "document",
      placement: "inline",
      position_in_content: start_idx,
    } as const;
    const tags = ["inline-citation", "chatgpt"];
    const pages = findCitedPages(reference);
    // A reference that leads to no page still becomes an entity, so its place in the text isn't
    // lost. Its matched text then serves as the title.
    if (pages.length === 0) {
      const title = matched_text || "Inline Citation";
      const notes = `Type: ${type || "unknown"}`;
      return [{ ...place, properties: { title, source_type: "other", tags, notes } }];
    }
    return pages.map((page) => ({ ...place, properties: { ...describePage(page), tags } }));
  });
}

function findWebPages(message: ChatGptMessage): FoundCitation[] {
  const marks = findOldMarks(message);
  return (message.metadata.citations ?? []).flatMap(({ start_ix, metadata: page }, index) => {
    // Other kinds are dropped here and not by a filter before: index must stay that of the full
    // list, as it also picks the mark.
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
        citation_key: marks[index],
      },
    };
  });
}
