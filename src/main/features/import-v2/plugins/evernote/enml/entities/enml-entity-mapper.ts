/*
 * Puts together the metadata of a block: its entity, its components, the original content, the
 * shape and the flags. The way forks on the kind of block: the root stands for the whole note, a
 * task group gets counts of its tasks, and others get properties by their structure. The mapper
 * keeps no state; all it needs comes in the context, whose facts must be those of the same block
 * and already complete.
 */
import type { BlockMetadata } from "../../../../framework/block-metadata.ts";
import type { ComponentEntity } from "../../../../parsing/component-entity.ts";
import { EntityType } from "../../../../shared/vocabulary/entity-type.ts";
import { DocumentShapes } from "../../../../shared/vocabulary/shapes.ts";
import type { EnexNote } from "../../enex/enex-note.ts";
import type { ResourceMap } from "../../notes/link-resources.ts";
import type { DetectedBlock } from "../blocks/detected-block.ts";
import type { EnmlNode, EnTaskGroup } from "../enml-node.ts";
import type { BlockFacts } from "./block-facts.ts";
import { buildBlockProperties } from "./block-properties.ts";
import { extractInlineComponents, toISO8601, type WrittenResources } from "./component-entities.ts";
import { buildContentShapePath } from "./content-shape.ts";
import { buildNoteProperties } from "./note-properties.ts";

export interface EntityContext {
  readonly note: EnexNote;
  readonly resourceMap: ResourceMap;
  readonly writtenResources: WrittenResources;
  readonly notebook: string | undefined;
  /** Of the block. */
  readonly facts: BlockFacts;
}

type Entity = NonNullable<BlockMetadata["entity"]>;

export interface MappedEntity {
  readonly entity: Entity;
  readonly component_entities?: readonly ComponentEntity[];
}

const PLATFORM = "evernote";

/** Describes the blocks of notes for filters, reports and the window. */
export class EnmlEntityMapper {
  /**
   * Adds to the plain entity what depends on the facts. The flags are passed on as the same
   * object, not as a copy.
   */
  mapEntityExtended(block: DetectedBlock, context: EntityContext) {
    const { flags } = context.facts;
    return {
      ...this.mapEntity(block, context),
      original: buildOriginalContent(block, context),
      shape: block.isRoot ? DocumentShapes.container.note() : buildContentShapePath("document", block, flags),
      propertyFlags: flags,
    };
  }

  mapEntity(
    block: DetectedBlock,
    { note, resourceMap, writtenResources, notebook, facts }: EntityContext,
  ): MappedEntity {
    // For the root, these are only the files outside of its child blocks, since inner blocks list
    // their own.
    const components = extractInlineComponents(block, resourceMap, writtenResources);
    if (block.isRoot) {
      const properties = buildNoteProperties(note, resourceMap, notebook);
      const entity = { type: EntityType.Note, subtype: "note", properties };
      // What stands directly in the note has no block text to sit in, so it is marked as appended
      // to the note.
      return withComponents(entity, components.map(putBesideText));
    }
    const entity =
      block.node.type === "enTaskGroup"
        ? createTaskGroupEntity(block.node, note)
        : createBlockEntity(buildBlockProperties(block, note, facts));
    return withComponents(entity, components);
  }
}

/**
 * Without components the key is left out, instead of holding an empty list.
 */
const withComponents = (entity: Entity, components: readonly ComponentEntity[]): MappedEntity => ({
  entity,
  ...(components.length > 0 && { component_entities: components }),
});

const putBesideText = (component: ComponentEntity): ComponentEntity => ({
  ...component,
  relationship: "attachment",
  placement: "appended",
  role: "attachment",
});

const createBlockEntity = (properties: Entity["properties"]): Entity => ({
  type: EntityType.Note,
  subtype: "block",
  properties: properties!,
});

/**
 * Tasks are counted by their checkboxes: one checked task of two gives task_count 2 and
 * completed_count 1. No word count is told for a group.
 */
function createTaskGroupEntity({ children }: EnTaskGroup, { data }: EnexNote): Entity {
  return {
    ...createBlockEntity({
      platform: PLATFORM,
      content_type: "tree",
      created_at: toISO8601(data.created),
      task_count: children.length,
      completed_count: children.filter(({ attributes }) => attributes.checked).length,
    }),
    variant: "task-group",
  };
}

/**
 * The root gets an empty tree, as its blocks hold the content, but it alone carries the attributes
 * of the note.
 */
function buildOriginalContent(block: DetectedBlock, { note, facts }: EntityContext): Record<string, unknown> {
  const { noteAttributes } = note.data;
  const { cssProperties } = facts;
  return {
    ast: block.isRoot ? {} : filterAstChildren(block.node, block.childBlockBoundaries),
    ...(block.isRoot && noteAttributes && { noteAttributes }),
    ...(Object.keys(cssProperties).length > 0 && { cssProperties }),
  };
}

/** What blocks in this one show is kept with them. */
function filterAstChildren(node: EnmlNode, childBlockBoundaries: ReadonlySet<EnmlNode>): EnmlNode {
  // Without inner blocks the node itself is returned, not a copy, so the result must not be
  // changed.
  if (childBlockBoundaries.size === 0 || !("children" in node)) return node;
  const children = (node.children as EnmlNode[])
    .filter((child) => !childBlockBoundaries.has(child))
    .map((child) => filterAstChildren(child, childBlockBoundaries));
  // A shallow copy with the shorter list of children. The parsed tree has to stay whole, because
  // the inner blocks are still part of it.
  return { ...node, children } as EnmlNode;
}
