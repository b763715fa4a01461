import type { ComponentEntity } from "../../parsing/component-entity.ts";
import { EntityType } from "../../shared/vocabulary/entity-type.ts";

/** The web pages that a highlighted text names. */
export function findLinks(text: string): ComponentEntity[] {
  return [...text.matchAll(/https?:\/\/\S+/g)].map(({ 0: url, index: position_in_content }, index) => ({
    component_id: `comp_url_${String(index).padStart(3, "0")}`,
    entity_type: EntityType.Bookmark,
    entity_subtype: "readwise-url",
    entity_properties: { url } as ComponentEntity["entity_properties"],
    relationship: "embedded",
    source: "content",
    position_in_content,
    placement: "inline",
    role: "reference",
  }));
}
