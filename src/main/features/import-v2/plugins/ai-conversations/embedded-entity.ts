import type { ComponentEntity } from "../../parsing/component-entity.ts";
import type { EntityType } from "../../shared/vocabulary/entity-type.ts";

/** Code, a citation, an image or a file in a message. What the source doesn't tell is undefined. */
export interface EmbeddedEntity extends ComponentEntity {
  readonly entity_type: EntityType;
  readonly entity_subtype: string;
  readonly entity_variant?: string | undefined;
  readonly entity_properties: Readonly<Record<string, unknown>>;
  readonly relationship: string;
  readonly placement: "inline" | "appended";
  readonly role: string;
  readonly position_in_content?: number | null | undefined;
  readonly source: "content" | "metadata";
}
