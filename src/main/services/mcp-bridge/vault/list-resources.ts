/*
 * Lists what a vault offers as resources, with rows from its database first and package parts from
 * a callback after them. The rows are paged in SQL and the parts in memory, and a count of the
 * rows translates the shared offset into one for the parts. Names and titles from the vault are
 * escaped before they leave. A separate query lists projects with their details.
 */
import type { BridgeResourceList } from "../../../../../shared/mcp-bridge/bridge-resources.ts";
import { buildResourceUri } from "../../../../../shared/resource-uri.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { OPEN_TO_AI } from "../../../database/vault/schema/open-to-ai.ts";
import type { PartForPrograms } from "../../context-packages/manifest/list-parts-for-programs.ts";
import { toIsoText } from "../../vault-query/to-research-hit.ts";
import { escapeVaultTexts } from "../../vault-query/tool-results/escape-vault-texts.ts";
import type { BridgeProject } from "./bridge-answers.ts";

type Resource = BridgeResourceList["resources"][number];

interface ResourceRange {
  readonly type?: Resource["type"] | undefined;
  readonly limit: number;
  readonly offset: number;
}

interface ResourceRow {
  readonly type: "datastore" | "project";
  readonly _id: number;
  readonly guid: string;
  readonly name: string;
  readonly mtime: number | null;
}

/** What the AI may know of. */
export const LISTED_DATASTORES = `
  datastore JOIN datasource ON datasource._id = datastore.datasource
  WHERE ${OPEN_TO_AI} AND datastore.status <> 'deleting'`;

const RESOURCES = `(
    SELECT 'datastore' AS type, datastore._id, datastore.guid, datastore.name, datastore.mtime
    FROM ${LISTED_DATASTORES}
    UNION ALL
    SELECT 'project', _id, guid, name, mtime FROM project)
  WHERE @type IS NULL OR type = @type`;

/** One list, so that a page may end anywhere: first the datastores, then the projects, then the packages. */
export async function listResources(
  vault: QueryConnection,
  vaultId: string,
  range: ResourceRange,
  listParts: () => Promise<readonly PartForPrograms[]>,
): Promise<Resource[]> {
  const { type = null, limit, offset } = range;
  const rows = listRows(vault, vaultId, range);
  // A full page needs no parts, so neither the count nor listParts runs. A page that keeps to
  // datastores or projects ends here too, however short it is.
  if (rows.length === limit || (type && type !== "context-package")) return rows;
  const { count } = vault.get<{ count: number }>(`SELECT COUNT(*) AS count FROM ${RESOURCES}`, { type })!;
  // With 3 rows and limit 2, offset 2 leaves one row, so first is 0 and the slice is 0 to 1. At
  // offset 4 no row is left, first is 1 and the slice is 1 to 3. For packages alone the count is 0
  // and the offset holds as it is.
  const first = Math.max(0, offset - count);
  const parts = (await listParts()).slice(first, first + limit - rows.length);
  const packaged = parts.map(({ uri, title, finalizedAt: updatedAt }) => {
    return { uri, title: escapeVaultTexts(title), type: "context-package", updatedAt } as const;
  });
  return [...rows, ...packaged];
}

function listRows(
  vault: QueryConnection,
  vaultId: string,
  { type, limit, offset }: ResourceRange,
): Resource[] {
  // Sorting by type puts 'datastore' before 'project', and _id settles the order within each, so
  // consecutive pages fit together.
  const sql = `SELECT type, _id, guid, name, mtime FROM ${RESOURCES} ORDER BY type, _id LIMIT @limit OFFSET @offset`;
  const rows = vault.all<ResourceRow>(sql, { type: type ?? null, limit, offset });
  // A null or zero mtime spreads nothing, which leaves updatedAt out.
  return rows.map((row) => ({
    uri:
      row.type === "datastore"
        ? buildResourceUri("datastore", row._id, "primary", vaultId)
        : buildResourceUri("project", row.guid, "guid", vaultId),
    title: escapeVaultTexts(row.name),
    type: row.type,
    ...(row.mtime && { updatedAt: toIsoText(row.mtime) }),
  }));
}

export function listProjects(
  vault: QueryConnection,
  vaultId: string,
  { status, limit }: { readonly status: string; readonly limit: number },
): BridgeProject[] {
  const rows = vault.all<Omit<BridgeProject, "vaultId">>(
    `SELECT _id, guid, name, description, status, ctime, mtime FROM project
     WHERE @status = 'all' OR status = @status LIMIT @limit`,
    { status, limit },
  );
  return rows.map((row) => ({ ...escapeVaultTexts(row), vaultId }));
}
