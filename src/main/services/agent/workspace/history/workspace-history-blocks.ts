import { posix } from "node:path";
import type { TempDatabase } from "../../../../features/import-v2/framework/temp-database.ts";
import { WORKSPACE_SOURCE_UID_PREFIX } from "../../../../features/import-v2/shared/workspace-region.ts";

export interface WorkspaceHistoryBlock {
  /** The block's path below the workspace's folder, as is that of its container. */
  readonly sourceUid: string;
  readonly content: string;
  readonly container: string | null;
  readonly structureType: string;
  readonly sequence: number;
  /** Whether the content was cut. */
  readonly truncated: boolean;
}

export interface WorkspaceHistoryPage {
  readonly blocks: readonly WorkspaceHistoryBlock[];
  /** Whether there are more blocks. */
  readonly truncated: boolean;
}

interface BlockRow {
  readonly source_uid: string;
  readonly container: string;
}

interface ContentRow extends BlockRow {
  readonly content: string | null;
  readonly structure_type: string | null;
  readonly sequence: number | null;
}

// The rebuilt state may hold the whole datastore of the project, with its documents.
const LIST_REGION = `
  SELECT source_uid, container FROM new_state
  WHERE container IS NOT NULL AND substr(source_uid, 1, ${WORKSPACE_SOURCE_UID_PREFIX.length}) = ?
  ORDER BY sequence, source_uid`;
const SELECT_SHOWN = `
  SELECT source_uid, container, content, structure_type, sequence
  FROM json_each(?) AS shown CROSS JOIN new_state ON source_uid = shown.value ORDER BY shown.key`;

export interface WantedHistory {
  /** Of the only file or folder that is wanted. */
  readonly path?: string | undefined;
  readonly limit: number;
  readonly maxBytesPerBlock: number;
}

/** What lay in a workspace's folder, from the rebuilt state of its datastore. */
export function readWorkspaceHistoryBlocks(
  tempDb: Pick<TempDatabase, "all">,
  { path, limit, maxBytesPerBlock }: WantedHistory,
): WorkspaceHistoryPage {
  const rows = tempDb.all<BlockRow>(LIST_REGION, WORKSPACE_SOURCE_UID_PREFIX);
  const paths = new RegionPaths(rows);
  const wanted = rows
    .map(({ source_uid }) => source_uid)
    .filter((uid) => path === undefined || `${paths.of(uid)}/`.startsWith(`${path}/`));
  const shown = tempDb.all<ContentRow>(SELECT_SHOWN, JSON.stringify(wanted.slice(0, limit)));
  return {
    blocks: shown.map(({ source_uid, container, content, structure_type, sequence }) => ({
      sourceUid: paths.of(source_uid),
      content: (content ?? "").slice(0, maxBytesPerBlock),
      container: paths.has(container) ? paths.of(container) : null,
      structureType: structure_type || "sequence",
      sequence: Number(sequence) || 0,
      truncated: (content ?? "").length > maxBytesPerBlock,
    })),
    truncated: wanted.length > limit,
  };
}

class RegionPaths {
  readonly #containers: ReadonlyMap<string, string>;
  readonly #paths = new Map<string, string>();

  constructor(rows: readonly BlockRow[]) {
    this.#containers = new Map(rows.map(({ source_uid, container }) => [source_uid, container]));
  }

  has(sourceUid: string): boolean {
    return this.#containers.has(sourceUid);
  }

  of(sourceUid: string): string {
    const known = this.#paths.get(sourceUid);
    if (known !== undefined) return known;
    const names: string[] = [];
    const met = new Set<string>();
    for (let uid = sourceUid; this.has(uid) && !met.has(uid); uid = this.#containers.get(uid)!) {
      met.add(uid);
      names.unshift(posix.basename(uid.slice(WORKSPACE_SOURCE_UID_PREFIX.length)));
    }
    const path = names.join("/");
    this.#paths.set(sourceUid, path);
    return path;
  }
}
