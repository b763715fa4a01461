import { listOf, type RoamEntity, textOf } from "../entities/roam-entity.ts";
import { isTransformableRoamEntity } from "../entities/roam-variant.ts";
import {
  isOrphanedBlock,
  isSettingsEntity,
  isSystemEntity,
  isUserIdentityEntity,
  isUserPropsEntity,
} from "./entity-classes.ts";

/** What a graph holds, by the numbers of its entities. */
export interface GraphSurvey {
  graphName: string | null;
  /** The uids of those who list an entity among their children. */
  readonly parentUids: Map<number, string>;
  /** Pages and blocks. */
  readonly blocks: number[];
  /** Of these, those that are no pages and name none above them. */
  readonly withoutParents: number[];
  pageCount: number;
  /** Of these, who have attributes. */
  readonly attributeOwners: number[];
  readonly settings: number[];
  readonly system: number[];
  readonly userProps: number[];
  readonly userIdentities: number[];
}

const NEEDED_VALUES = [
  ...[":block/uid", ":block/children", ":graph/name", ":user/uid", ":user/display-name"],
];
const NEEDED_NAMES =
  /^:(?:block\/(?:string|parents)|node\/title|entity\/attrs|(?:user|graph|window|version)\/.*)$/;

/** Whether a survey needs the values of an attribute, or else only its name; null when it needs neither. */
export const isValueSurveyed = (attribute: string): boolean | null =>
  NEEDED_VALUES.includes(attribute) || (NEEDED_NAMES.test(attribute) ? false : null);

export function surveyGraph(entities: Iterable<readonly [id: number, entity: RoamEntity]>): GraphSurvey {
  const survey: GraphSurvey = {
    ...{
      graphName: null,
      parentUids: new Map(),
      pageCount: 0,
      blocks: [],
      withoutParents: [],
      attributeOwners: [],
    },
    ...{ settings: [], system: [], userProps: [], userIdentities: [] },
  };
  for (const [id, entity] of entities) {
    const uid = textOf(entity, ":block/uid");
    survey.graphName ??= textOf(entity, ":graph/name") ?? null;
    for (const child of uid ? listOf(entity[":block/children"]) : []) {
      survey.parentUids.set(Number(child), uid!);
    }
    if (uid && isTransformableRoamEntity(entity)) addBlock(survey, id, entity);
    else if (isUserIdentityEntity(entity)) survey.userIdentities.push(id);
  }
  return survey;
}

function addBlock(survey: GraphSurvey, id: number, entity: RoamEntity): void {
  if (isSettingsEntity(entity)) survey.settings.push(id);
  else if (isSystemEntity(entity)) survey.system.push(id);
  else if (isUserPropsEntity(entity)) survey.userProps.push(id);
  else if (!isUserIdentityEntity(entity)) {
    survey.blocks.push(id);
    if (":node/title" in entity) survey.pageCount += 1;
    if (isOrphanedBlock(entity)) survey.withoutParents.push(id);
    if (":entity/attrs" in entity) survey.attributeOwners.push(id);
  }
}
