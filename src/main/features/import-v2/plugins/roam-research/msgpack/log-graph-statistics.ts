/*
 * Goes through all entities once, logs each block that lacks a uid or a parent, and ends with the
 * totals.
 */
import { type RoamDatabase, type RoamEntity, textOf } from "../entities/roam-entity.ts";

const OUTSIDE_THE_OUTLINE = [":node/title", ":user/settings", ":graph/settings", ":user/uid"];

/** Tells what may be wrong with a graph. */
export function logGraphStatistics(
  entities: RoamDatabase["entities"],
  parents: ReadonlyMap<string, readonly string[]>,
  log: (...words: unknown[]) => void,
): void {
  const counts = { entities: 0, parents: 0, orders: 0, missingUids: 0, orphans: 0 };
  for (const [id, entity] of entities) {
    const uid = textOf(entity, ":block/uid");
    const order = entity[":block/order"];
    counts.entities += 1;
    if (":block/parents" in entity) counts.parents += (entity[":block/parents"] as unknown[]).length;
    if (":block/order" in entity) counts.orders += 1;
    if (":block/uid" in entity && !uid) {
      counts.missingUids += 1;
      log(`Missing UID for entity ${id}`);
    }
    // Only what has an order should have a parent; an order of 0 counts, null doesn't. Without a
    // uid a block can't be looked up in `parents`, so it is logged as an orphan too.
    if (order == null || isOutsideTheOutline(entity) || (uid && parents.has(uid))) continue;
    counts.orphans += 1;
    log(`Orphaned block found: ID=${id}, UID=${uid ?? "unknown"}, Sequence=${order}`);
  }
  log("Statistics", counts);
}

/**
 * One such name is enough: pages, users, settings and system data need no parent.
 */
const isOutsideTheOutline = (entity: RoamEntity): boolean =>
  Object.keys(entity).some(
    (name) => OUTSIDE_THE_OUTLINE.includes(name) || /^:(?:window|version)\//.test(name),
  );
