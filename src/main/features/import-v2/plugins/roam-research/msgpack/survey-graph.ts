import { listOf, type RoamDatabase, type RoamEntity, textOf } from "../entities/roam-entity.ts";
import { isUserIdentityEntity } from "./entity-classes.ts";
import { EntityTrait } from "./entity-traits.ts";

/** What a survey needs to know of an entity. */
export interface EntityOutline {
  readonly id: number;
  readonly traits: number;
  /** Only its `SURVEYED_VALUES`. */
  readonly entity: RoamEntity;
}

export const SURVEYED_VALUES: readonly string[] = [":block/uid", ":block/children"];

/** What a graph holds, by the numbers of its entities. */
export interface GraphSurvey {
  graphName: string | null;
  /** Who lists an entity among its children. */
  readonly parents: Map<number, number>;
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

export function surveyGraph(outlines: Iterable<EntityOutline>, { entities }: RoamDatabase): GraphSurvey {
  const survey: GraphSurvey = {
    graphName: null,
    parents: new Map(),
    pageCount: 0,
    blocks: [],
    withoutParents: [],
    attributeOwners: [],
    settings: [],
    system: [],
    userProps: [],
    userIdentities: [],
  };
  for (const { id, traits, entity } of outlines) {
    const hasUid = textOf(entity, ":block/uid") !== undefined;
    if (traits & EntityTrait.graph) survey.graphName ??= textOf(entities.get(id), ":graph/name") ?? null;
    for (const child of hasUid ? listOf(entity[":block/children"]) : []) {
      survey.parents.set(Number(child), id);
    }
    const isUser = (traits & EntityTrait.user) > 0 && isUserIdentityEntity(entities.get(id)!);
    if (hasUid && traits & EntityTrait.transformable) addBlock(survey, id, traits, isUser);
    else if (isUser) survey.userIdentities.push(id);
  }
  return survey;
}

function addBlock(survey: GraphSurvey, id: number, traits: number, isUser: boolean): void {
  if (traits & EntityTrait.settings) survey.settings.push(id);
  else if (traits & EntityTrait.system) survey.system.push(id);
  else if (traits & EntityTrait.userProps) survey.userProps.push(id);
  else if (!isUser) {
    survey.blocks.push(id);
    if (traits & EntityTrait.page) survey.pageCount += 1;
    else if (!(traits & EntityTrait.placed)) survey.withoutParents.push(id);
    if (traits & EntityTrait.attributeOwner) survey.attributeOwners.push(id);
  }
}
