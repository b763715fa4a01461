import type { RoamEntity } from "../entities/roam-entity.ts";
import { isTransformableRoamEntity } from "../entities/roam-variant.ts";
import { isSettingsEntity, isSystemEntity, isUserPropsEntity } from "./entity-classes.ts";

/** What an entity is, as far as the mere names of its attributes tell. Each trait is a bit. */
export const EntityTrait = {
  transformable: 1,
  page: 2,
  /** Names those above it. */
  placed: 4,
  attributeOwner: 8,
  settings: 16,
  system: 32,
  userProps: 64,
  /** Perhaps a user identity, or what names the graph: their values decide. */
  user: 128,
  graph: 256,
} as const;

type Trait = keyof typeof EntityTrait;

const TESTS: Readonly<Record<Trait, (entity: RoamEntity) => boolean>> = {
  transformable: isTransformableRoamEntity,
  page: (entity) => ":node/title" in entity,
  placed: (entity) => ":block/parents" in entity,
  attributeOwner: (entity) => ":entity/attrs" in entity,
  settings: isSettingsEntity,
  system: isSystemEntity,
  userProps: isUserPropsEntity,
  user: (entity) => ":user/uid" in entity,
  graph: (entity) => ":graph/name" in entity,
};

/** Those that an attribute gives to whatever has it. */
export function traitsOf(attribute: string): number {
  const traits = Object.keys(EntityTrait) as Trait[];
  return traits.reduce(
    (sum, trait) => sum | (TESTS[trait]({ [attribute]: undefined }) ? EntityTrait[trait] : 0),
    0,
  );
}
