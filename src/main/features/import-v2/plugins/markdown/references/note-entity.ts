import type { ComponentEntity } from "../../../parsing/component-entity.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import type { Reference } from "./references-in.ts";

/** By it the window leads on to what a link means. That has no name when nobody has written it yet. */
export function toNoteEntity({ link }: Reference, targetUid: string | undefined): ComponentEntity {
  return {
    component_id: `note-${link}`,
    entity_type: EntityType.Reference,
    entity_subtype: "markdown-note",
    entity_properties: { asset_uri: link, ...(targetUid !== undefined && { target_uid: targetUid }) },
    relationship: "reference",
    source: "content",
    placement: "inline",
    role: "reference",
  };
}
