import { type RoamEntity, textOf } from "../entities/roam-entity.ts";
import type { DatabaseBlockRowInterface } from "./database-block-row.ts";

/** Describes those who have written in a graph, each once. */
export function describeUserIdentities(users: readonly RoamEntity[]): DatabaseBlockRowInterface[] {
  const identities = new Map<string, DatabaseBlockRowInterface>();
  for (const entity of users) {
    const userUid = textOf(entity, ":user/uid")!;
    if (identities.has(userUid)) continue;
    const name = textOf(entity, ":user/display-name")!;
    identities.set(userUid, {
      sourceUid: textOf(entity, ":block/uid") ?? userUid,
      content: name,
      ctime: new Date(0),
      mtime: new Date(0),
      sequence: 0,
      container: null,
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
      structureType: "tree",
      additionalDates: {},
    });
  }
  return [...identities.values()];
}
