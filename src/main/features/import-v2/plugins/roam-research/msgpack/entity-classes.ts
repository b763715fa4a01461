/*
 * Sorts entities into pages, blocks, users and system data, mostly by the mere names of their
 * attributes. `isRegularBlock` is what remains when no name is irregular and the entity is no user
 * identity, and `determineBlockType` and `determineEntityType` build on it. Verdicts on names are
 * kept in a map that all calls share.
 */
import { type RoamEntity, textOf } from "../entities/roam-entity.ts";

const IDENTITY = [":user/uid", ":user/display-name", ":user/settings"];

export const isSettingsEntity = (entity: RoamEntity): boolean =>
  ":user/settings" in entity || ":graph/settings" in entity;

export const isSystemEntity = (entity: RoamEntity): boolean =>
  hasAttribute(entity, (name) => name.startsWith(":window/") || name.startsWith(":version/"));

export const isUserPropsEntity = (entity: RoamEntity): boolean =>
  hasAttribute(entity, (name) => name.startsWith(":user/") && !IDENTITY.includes(name));

/**
 * Needs both texts, and neither may be empty: an entity with just a `:user/uid` can still be a
 * regular block. Since values decide, this can't be remembered by name as in `isIrregular`.
 */
export const isUserIdentityEntity = (entity: RoamEntity): boolean =>
  Boolean(textOf(entity, ":user/uid") && textOf(entity, ":user/display-name"));

export const isRegularBlock = (entity: RoamEntity): boolean =>
  !hasAttribute(entity, isIrregular) && !isUserIdentityEntity(entity);

/** Whether an attribute makes whatever has it something else than a page or block; of those met so far. */
const irregularity = new Map<string, boolean>();

function isIrregular(attribute: string): boolean {
  const known = irregularity.get(attribute);
  if (known !== undefined) return known;
  // One name with no value is enough of an entity, because the three tests look only at names, one
  // at a time. A test that needs a value or two names together would fail here.
  const entity = { [attribute]: undefined };
  const isFound = isSettingsEntity(entity) || isSystemEntity(entity) || isUserPropsEntity(entity);
  irregularity.set(attribute, isFound);
  return isFound;
}

/**
 * Has no place in the outline.
 * @uncalled For whoever looks for blocks that have lost their page.
 */
export const isOrphanedBlock = (entity: RoamEntity): boolean =>
  !(":block/parents" in entity) && !(":node/title" in entity) && isRegularBlock(entity);

export function determineBlockType(entity: RoamEntity): "systemblock" | "rootblock" | "block" {
  if (!isRegularBlock(entity)) return "systemblock";
  return ":node/title" in entity ? "rootblock" : "block";
}

export function determineEntityType(entity: RoamEntity): "page" | "user" | "system" | "block" {
  // The title goes first: a page that also has settings is a "page" here, but a "systemblock" to
  // `determineBlockType`.
  if (":node/title" in entity) return "page";
  if (isUserIdentityEntity(entity)) return "user";
  return determineBlockType(entity) === "systemblock" ? "system" : "block";
}

function hasAttribute(entity: RoamEntity, test: (name: string) => boolean): boolean {
  for (const name in entity) {
    if (test(name)) return true;
  }
  return false;
}
