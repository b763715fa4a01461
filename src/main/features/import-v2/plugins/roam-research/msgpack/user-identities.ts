import { type RoamDatabase, textOf } from "../entities/roam-entity.ts";
import { isTransformableRoamEntity } from "../entities/roam-variant.ts";
import type { DatabaseBlockRowInterface } from "./database-block-row.ts";
import { isUserIdentityEntity } from "./entity-classes.ts";

/** Who has written in the graph, each once. */
export function collectUserIdentities({ entities }: RoamDatabase): DatabaseBlockRowInterface[] {
  const identities = new Map<string, DatabaseBlockRowInterface>();
  for (const entity of Object.values(entities)) {
    const userUid = textOf(entity, ":user/uid");
    if (!userUid || identities.has(userUid) || !isUserIdentityEntity(entity)) continue;
    if (isTransformableRoamEntity(entity)) continue;
    const name = textOf(entity, ":user/display-name") ?? "";
    identities.set(userUid, {
      ...{ sourceUid: textOf(entity, ":block/uid") ?? userUid, content: name },
      ...{ ctime: new Date(0), mtime: new Date(0), sequence: 0, container: null },
      metadata: {
        blockType: "systemblock",
        processed_data: { blockType: "systemblock", datasource: "roam-research" },
        variant: "user-identity",
        user_uid: userUid,
        display_name: name,
        photo_url: entity[":user/photo-url"],
        display_page: entity[":user/display-page"],
        original: entity,
      },
      ...{ structureType: "tree", additionalDates: {} },
    });
  }
  return [...identities.values()];
}
