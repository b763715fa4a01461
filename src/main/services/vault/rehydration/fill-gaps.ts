/*
 * Adds an empty block wherever a datastore's blocks point to a root or container that is not
 * there. Names are read from the id paths of the blocks left behind, roots are filled before
 * containers, and each new block takes its times and datastore from the blocks that point to it.
 */
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import {
  buildWorkspaceRootMetadata,
  parseWorkspaceRootProjectGuid,
} from "../../../features/import-v2/shared/workspace-region.ts";

interface Gap {
  readonly id: number;
  readonly uid: string | null;
  /** Null for the top of a tree. */
  readonly rootId: number | null;
}

/**
 * A path that is no valid JSON would make ->> fail, so it counts as empty and yields a null name.
 */
const PATH = "iif(json_valid(block.id_path), block.id_path, '[]')";
const isMissing = (column: "root_id" | "container") => `
  datastore = ? AND ${column} IS NOT NULL AND NOT EXISTS (SELECT 1 FROM block AS held WHERE held._id = block.${column})`;
const FIND_ROOTS = `
  SELECT root_id AS id, ${PATH} ->> '$[0]' AS uid, NULL AS rootId FROM block WHERE ${isMissing("root_id")}
  GROUP BY root_id`;
/**
 * The last name in a path is the block's own, the one before it its container's:
 * ["page","list","text"] gives "list".
 */
const FIND_CONTAINERS = `
  SELECT container AS id, ${PATH} ->> '$[#-2]' AS uid, root_id AS rootId FROM block WHERE ${isMissing("container")}
  GROUP BY container`;
const FILL = `
  INSERT INTO block (_id, source_uid, content, sequence, ctime, mtime, datastore, is_boundary, is_entry, container, root_id,
    annotations_text, annotations_blocks, annotations_marks, metadata, id_path)
  SELECT @id, @uid, '', 0, min(ctime), max(mtime), datastore, @rootId IS NULL, @rootId IS NULL AND @metadata IS NULL,
    CAST(@rootId AS INTEGER), CAST(@rootId AS INTEGER), '', '[]', '[]', @metadata, @path
  FROM block WHERE container = @id OR root_id = @id`;

/**
 * Texts can be read whose page or mail is lost. An empty block takes its place, since nobody would find them otherwise. By
 * its name, the next import fills it.
 */
export function fillGaps(vault: QueryConnection, datastoreId: number): void {
  // Roots come first: a container's path needs the name of its root, and a root that is also a
  // container is then no longer missing.
  for (const query of [FIND_ROOTS, FIND_CONTAINERS]) {
    for (const { id, uid: name, rootId } of vault.all<Gap>(query, datastoreId)) {
      const uid = name ?? `lost-${id}`;
      const path = JSON.stringify(rootId === null ? [uid] : [findName(vault, rootId), uid]);
      vault.run(FILL, { id, uid, rootId, path, metadata: describeRoot(uid) });
    }
  }
}

function findName(vault: QueryConnection, id: number): string {
  return vault.get<{ uid: string }>("SELECT source_uid AS uid FROM block WHERE _id = ?", id)!.uid;
}

/** Projects know their documents and their agent's files by this. */
function describeRoot(uid: string): string | null {
  if (parseWorkspaceRootProjectGuid(uid)) return JSON.stringify(buildWorkspaceRootMetadata());
  // "project_7_document_root" gives the type "document_root"; no match leaves it undefined.
  const [, type] = /^project_.*_(document_root|annotations_root)$/.exec(uid) ?? [];
  if (type) return JSON.stringify({ type });
  return uid.startsWith("project_view_") ? JSON.stringify({ type: "named_view_root" }) : null;
}
