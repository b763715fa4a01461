import type { WorkerDbClient } from "../../../../database/worker/worker-db-client.ts";
import type { PipelineContext } from "../../framework/pipeline-context.ts";
import type { WalkedEntry, WalkedStat } from "./walk/walked-entry.ts";

interface EarlierNode {
  /** Milliseconds since the epoch. */
  readonly ctime: number;
  readonly mtime: number;
  readonly size: number | null;
  readonly hash: string | null;
  readonly target: string | null;
}

/** The name of an imported folder itself, with which those of all that is in it begin. */
export const FIND_ROOT_UID = `
  SELECT source_uid AS uid FROM block
  WHERE datastore = ? AND source_uid >= 'filesystem:' AND source_uid < 'filesystem;'
  ORDER BY source_uid LIMIT 1`;

const FIND_NODE = `
  SELECT ctime, mtime, metadata ->> '$.entity.properties.size_bytes' AS size,
    metadata ->> '$.entity.properties.hash' AS hash, metadata ->> '$.entity.properties.target_path' AS target
  FROM block WHERE datastore = ? AND source_uid = ?`;

/**
 * What a datastore has of its folder since the last import. By it a folder is known that was moved, and a file that was
 * copied or synchronised: only its times are new.
 */
export class EarlierImport {
  /** All names of blocks begin with this one, wherever the folder lies by now. */
  readonly rootUid: string;
  readonly #findNode: (uid: string) => EarlierNode | undefined;

  constructor(rootUid: string, findNode: (uid: string) => EarlierNode | undefined) {
    this.rootUid = rootUid;
    this.#findNode = findNode;
  }

  /** The hash of a file that has kept its size and age. */
  recallHash(uid: string, { size, mtime }: WalkedStat): string | undefined {
    const node = this.#findNode(uid);
    const isSame = node && node.size === size && mtime !== null && node.mtime === Date.parse(mtime);
    return (isSame && node.hash) || undefined;
  }

  /** The entry with the times that it had before, unless its content is another. */
  withKnownTimes(entry: WalkedEntry, uid: string): WalkedEntry {
    const node = this.#findNode(uid);
    if (!node || !hasSameContent(entry, node)) return entry;
    const { stat } = entry;
    const mtime = stat.mtime && new Date(node.mtime).toISOString();
    const ctime = stat.ctime && new Date(node.ctime).toISOString();
    return { ...entry, stat: { ...stat, mtime, ctime } };
  }
}

function hasSameContent({ kind, stat, targetPath }: WalkedEntry, node: EarlierNode): boolean {
  switch (kind) {
    case "folder":
      return true;
    case "symlink":
      return (targetPath ?? null) === node.target;
    case "file":
      if (stat.hash) return stat.hash === node.hash;
      return stat.size === node.size && stat.mtime !== null && node.mtime === Date.parse(stat.mtime);
    default:
      return false;
  }
}

/** Nothing for a first import, and for a folder that is part of a project. */
export function findEarlierImport(
  pluginId: string,
  { datastoreId, regionScope }: PipelineContext["refs"],
  { raw }: Pick<WorkerDbClient, "raw">,
): EarlierImport | undefined {
  if (pluginId !== "filesystem" || datastoreId === undefined || regionScope) return undefined;
  const root = raw.prepare<[number], { uid: string }>(FIND_ROOT_UID).get(datastoreId);
  if (!root) return undefined;
  const findNode = raw.prepare<[number, string], EarlierNode>(FIND_NODE);
  return new EarlierImport(root.uid, (uid) => findNode.get(datastoreId, uid));
}
