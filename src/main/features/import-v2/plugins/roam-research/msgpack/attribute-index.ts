import type { RoamEntity } from "../entities/roam-entity.ts";
import { parseTransitString, type RoamAttribute, transformTuples } from "./roam-attributes.ts";

/** The page or block that an attribute belongs to. */
export interface AttributeOwner {
  readonly uid: string;
  readonly idPath: readonly string[] | undefined;
  readonly isOrphan: boolean;
}

export interface AttributeRelationship {
  readonly owner: AttributeOwner;
  readonly attribute: RoamAttribute;
}

/** Knows which blocks are attributes of others. */
export class AttributeIndex {
  readonly #relationships = new Map<string, AttributeRelationship[]>();

  processEntityAttributes(owner: AttributeOwner, entity: RoamEntity): void {
    for (const attribute of parseEntityAttributes(entity)) {
      const known = this.#relationships.get(attribute.attributeBlockUid);
      if (known) known.push({ owner, attribute });
      else this.#relationships.set(attribute.attributeBlockUid, [{ owner, attribute }]);
    }
  }

  of(attributeBlockUid: string): readonly AttributeRelationship[] {
    return this.#relationships.get(attributeBlockUid) ?? [];
  }
}

/** None when their text can't be read. */
export function parseEntityAttributes(entity: RoamEntity): readonly RoamAttribute[] {
  const value = entity[":entity/attrs"];
  const text = Array.isArray(value) ? value[1] : value;
  if (typeof text !== "string") return [];
  try {
    return transformTuples(parseTransitString(text));
  } catch {
    return [];
  }
}
