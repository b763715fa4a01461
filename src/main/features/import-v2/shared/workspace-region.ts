/*
 * Turns the blocks of an imported folder into one tree per project, with uids and containers in a
 * namespace of their own. toWorkspaceRegionBlocks builds the root from the seat, drops the walk's
 * own root and sends the other blocks through toWorkspaceRegionBlock, which renames uids,
 * containers and targets alike so that they still fit together. The root can also be made as a
 * database row, from the same block. The assertion checks single blocks against the rules that
 * this rewriting establishes.
 */
import type { BlockMetadata } from "../framework/block-metadata.ts";
import type { PluginBlockOutput } from "../framework/plugin-block-output.ts";
import { toTempDbBlock } from "../framework/to-temp-db-block.ts";
import { renameFootnotes } from "./markdown/used-definitions.ts";

// In a project's datastore, one tree of blocks mirrors the folder of the project's agent workspace. An ordinary
// import of that folder is folded into it.

export const WORKSPACE_SOURCE_UID_PREFIX = "agent-workspace:";
export const ORIGIN_WORKSPACE_FS = "workspace-fs";
export const WORKSPACE_ROOT_METADATA_TYPE = "workspace_root";
export const WORKSPACE_ROOT_CONTENT = "Workspace";
export const WORKSPACE_ROOT_STRUCTURE_TYPE = "tree";
export const WORKSPACE_ROOT_SEQUENCE = 0;
export const WORKSPACE_ROOT_IS_BOUNDARY = true;
export const WORKSPACE_ROOT_IS_ENTRY = false;

/**
 * Begins with the region's own prefix, so a root's uid passes isWorkspaceSourceUid as well.
 */
const ROOT_UID_PREFIX = `${WORKSPACE_SOURCE_UID_PREFIX}root:`;

export interface WorkspaceRootSeat {
  readonly projectGuid: string;
  /** Milliseconds since the epoch. */
  readonly createdAt: number;
}

export function buildWorkspaceRootSourceUid(projectGuid: string): string {
  return ROOT_UID_PREFIX + projectGuid;
}

/**
 * "agent-workspace:root:garden" gives "garden". A uid without the prefix gives null, and so does
 * the bare prefix, since the empty rest is turned into null.
 */
export function parseWorkspaceRootProjectGuid(sourceUid: string): string | null {
  return sourceUid.startsWith(ROOT_UID_PREFIX) ? sourceUid.slice(ROOT_UID_PREFIX.length) || null : null;
}

/**
 * Adds the prefix without looking for one: a uid that went through twice would carry it twice and
 * no longer match its block. Pass uids as the import made them.
 */
export function namespaceWorkspaceUid(uid: string): string {
  return WORKSPACE_SOURCE_UID_PREFIX + uid;
}

export function isWorkspaceSourceUid(uid: string): boolean {
  return uid.startsWith(WORKSPACE_SOURCE_UID_PREFIX);
}

/**
 * Judges by the uid alone; neither metadata nor container is looked at.
 */
export function isWorkspaceRootBlock({ source_uid }: Pick<PluginBlockOutput, "source_uid">): boolean {
  return parseWorkspaceRootProjectGuid(source_uid) !== null;
}

export function buildWorkspaceRootMetadata() {
  return { type: WORKSPACE_ROOT_METADATA_TYPE, origin: ORIGIN_WORKSPACE_FS };
}

/** Always the same for the same project, so that an update finds it unchanged. */
export function buildWorkspaceRootBlock({ projectGuid, createdAt }: WorkspaceRootSeat): PluginBlockOutput {
  // Both dates come from createdAt and not from the clock, which keeps repeated builds equal.
  return {
    source_uid: buildWorkspaceRootSourceUid(projectGuid),
    content: WORKSPACE_ROOT_CONTENT,
    ctime: new Date(createdAt),
    mtime: new Date(createdAt),
    structure_type: WORKSPACE_ROOT_STRUCTURE_TYPE,
    is_boundary: WORKSPACE_ROOT_IS_BOUNDARY,
    is_entry: WORKSPACE_ROOT_IS_ENTRY,
    container: null,
    sequence: WORKSPACE_ROOT_SEQUENCE,
    metadata: buildWorkspaceRootMetadata(),
  };
}

/** The same as a row of the vault's blocks, where it must lie before the first import. */
export function buildWorkspaceRootSeed({
  datastoreId,
  ...seat
}: WorkspaceRootSeat & { readonly datastoreId: number }) {
  // The two fields named here are taken out so that they don't get into the row.
  const { id, additional_dates, ...root } = toTempDbBlock(buildWorkspaceRootBlock(seat));
  // The flags become 0 or 1. With nothing above the root, root_id is null and id_path is a JSON
  // array that holds its own uid alone.
  return {
    ...root,
    is_boundary: Number(root.is_boundary),
    is_entry: Number(root.is_entry),
    datastore: datastoreId,
    root_id: null,
    id_path: JSON.stringify([root.source_uid]),
  };
}

/** The blocks of a folder's import as the region below the workspace's root, which takes the folder's own place. */
export function toWorkspaceRegionBlocks(
  walk: readonly PluginBlockOutput[],
  seat: WorkspaceRootSeat,
): PluginBlockOutput[] {
  const root = buildWorkspaceRootBlock(seat);
  // Just the first block without a container counts as the folder. Without such a block this is
  // undefined, and the filter below drops nothing.
  const walkRoot = walk.find(({ container }) => container === null);
  // Containers are compared before they are renamed, as the walk still uses its own uids. With
  // "folder" as the walk's root, "docs" in "folder" is anchored to the workspace root, while
  // "a.md" in "docs" keeps its parent under the new name "agent-workspace:docs".
  const region = walk
    .filter((block) => block !== walkRoot)
    .map((block) =>
      toWorkspaceRegionBlock(block, {
        workspaceRootSourceUid: root.source_uid,
        anchorToRoot: block.container === null || block.container === walkRoot?.source_uid,
      }),
    );
  // The root comes first, and the others keep the order of the walk.
  return [root, ...region];
}

/**
 * A null container leads to the workspace root even when anchorToRoot is false, so what comes out
 * has a container whenever the given root uid is one.
 */
export function toWorkspaceRegionBlock(
  block: PluginBlockOutput,
  options: { readonly workspaceRootSourceUid: string; readonly anchorToRoot: boolean },
): PluginBlockOutput {
  // isRoot is dropped because the region has a root of its own. The origin is written last, over
  // one that the import may have brought along.
  const { isRoot: _, ...metadata } = withTargetsInRegion(block.metadata ?? {});
  return {
    ...block,
    source_uid: namespaceWorkspaceUid(block.source_uid),
    container:
      options.anchorToRoot || block.container === null
        ? options.workspaceRootSourceUid
        : namespaceWorkspaceUid(block.container),
    metadata: { ...metadata, origin: ORIGIN_WORKSPACE_FS },
  };
}

/** What links and the signs of footnotes lead to has other names there, too. */
function withTargetsInRegion(metadata: BlockMetadata): BlockMetadata {
  // Stands in for a map of new names: its get has an answer for whatever uid it is given, whether
  // or not that block is part of the walk.
  const footnotes = renameFootnotes(metadata, { get: namespaceWorkspaceUid });
  const component_entities = metadata.component_entities?.map((entity) => {
    const { entity_properties: properties } = entity;
    if (properties?.target_uid === undefined) return entity;
    const target_uid = namespaceWorkspaceUid(properties.target_uid);
    return { ...entity, entity_properties: { ...properties, target_uid } };
  });
  // The renamed values must come after the old metadata to replace it. Without component entities
  // no such key is added, not even an undefined one.
  return { ...metadata, ...footnotes, ...(component_entities && { component_entities }) };
}

/**
 * Throws at the first rule that is broken, in the order namespace, origin, container, and returns
 * nothing when all hold. Whether a container that is named exists is not checked, since one block
 * can't show it.
 */
export function assertWorkspaceRegionBlock(block: PluginBlockOutput): void {
  const name = `Workspace-region block '${block.source_uid}'`;
  if (!isWorkspaceSourceUid(block.source_uid)) {
    throw new Error(`${name} is missing the '${WORKSPACE_SOURCE_UID_PREFIX}' source_uid namespace`);
  }
  if (block.metadata?.origin !== ORIGIN_WORKSPACE_FS) {
    throw new Error(`${name} is missing metadata.origin='${ORIGIN_WORKSPACE_FS}'`);
  }
  if (block.container === null && !isWorkspaceRootBlock(block)) {
    throw new Error(
      `${name} has a null container but is not the workspace_root; every descendant must chain to workspace_root`,
    );
  }
}
