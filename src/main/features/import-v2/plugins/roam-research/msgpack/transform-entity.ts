import { sourceTimeOrEpoch } from "../../../framework/source-time-or-epoch.ts";
import { buildRoamEntityInfo } from "../entities/build-roam-entity-info.ts";
import { findEntity, listOf, type RoamDatabase, type RoamEntity, textOf } from "../entities/roam-entity.ts";
import { parseEntityAttributes } from "./attribute-index.ts";
import type { DatabaseBlockRowInterface } from "./database-block-row.ts";
import { determineBlockType, determineEntityType, isUserIdentityEntity } from "./entity-classes.ts";

type Field = "sourceUid" | "content" | "sequence" | "ctime" | "mtime";

/** Of two attributes for one field, the later one counts. */
export const FIELD_MAPPINGS: ReadonlyMap<string, Field> = new Map([
  [":block/uid", "sourceUid"],
  [":user/uid", "sourceUid"],
  [":block/string", "content"],
  [":node/title", "content"],
  [":user/display-name", "content"],
  [":block/order", "sequence"],
  [":create/time", "ctime"],
  [":edit/time", "mtime"],
]);

/** Makes the block of a page or block; `containerUid` names the parent that lists it among its children. */
export function transformEntity(
  entity: RoamEntity,
  { entities, containerUid }: RoamDatabase & { readonly containerUid: string | undefined },
): DatabaseBlockRowInterface {
  const info = buildRoamEntityInfo(entity, { entities });
  if (!info) {
    throw new Error(`Standalone entity should not be transformed: ${textOf(entity, ":block/uid")}`);
  }
  const fields: Partial<Record<Field, unknown>> = {};
  for (const attribute in entity) {
    const field = FIELD_MAPPINGS.get(attribute);
    if (field) fields[field] = entity[attribute];
  }
  const blockType = determineBlockType(entity);
  const idPath = findAncestorUids(entity, { entities });
  const metadata = {
    entity: info.entity,
    shape: info.shape,
    propertyFlags: info.propertyFlags,
    original: entity,
    component_entities: info.component_entities,
    blockType,
    processed_data: {
      blockType: blockType === "rootblock" ? "page" : blockType,
      datasource: "roam-research",
    },
    idPath,
    refs: ":block/refs" in entity ? describeRefs(entity, { entities }) : undefined,
    attributeInfo: listUnlessEmpty(parseEntityAttributes(entity)),
  };
  return {
    sourceUid: String(fields.sourceUid ?? ""),
    content: blockType === "systemblock" ? "<system block>" : String(fields.content ?? ""),
    ctime: readTime(fields.ctime),
    mtime: readTime(fields.mtime),
    // It can also be written as text.
    sequence: Math.trunc(Number(fields.sequence)) || 0,
    container: containerUid ?? idPath?.at(-1) ?? null,
    metadata: isUserIdentityEntity(entity) ? { ...metadata, ...describeUser(entity) } : metadata,
    structureType: "tree",
    additionalDates: {},
  };
}

const describeUser = (entity: RoamEntity) => ({
  email: entity[":user/email"],
  photoUrl: entity[":user/photo-url"],
  displayPage: entity[":user/display-page"],
});

/** Nothing where none are known. */
export function findAncestorUids(entity: RoamEntity, database: RoamDatabase): readonly string[] | undefined {
  const uidOf = (id: unknown) => textOf(findEntity(database, id), ":block/uid") ?? [];
  return listUnlessEmpty(listOf(entity[":block/parents"]).flatMap(uidOf));
}

function describeRefs(entity: RoamEntity, database: RoamDatabase) {
  return listOf(entity[":block/refs"]).flatMap((id) => {
    const referenced = findEntity(database, id);
    const sourceUid = textOf(referenced, ":block/uid");
    return referenced && sourceUid ? { sourceUid, type: determineEntityType(referenced) } : [];
  });
}

const readTime = (value: unknown): Date => sourceTimeOrEpoch(new Date(Number(value ?? 0)));

const listUnlessEmpty = <Item>(items: readonly Item[]) => (items.length > 0 ? items : undefined);
