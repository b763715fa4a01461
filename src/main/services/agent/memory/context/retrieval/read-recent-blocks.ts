import { sql } from "kysely";
import type { QueryConnection } from "../../../../../database/connection/query-connection.ts";
import type { ExecutionContext } from "../../../../../database/context/execution-context.ts";
import { DatabaseAPI } from "../../../../../database/database-api.ts";
import type { DatabaseInfrastructure } from "../../../../../database/database-infrastructure.ts";
import { readInThread } from "../../../../../database/queries/read-in-thread.ts";
import { withReadableContent } from "../../../../../database/vault/readable-content.ts";
import { buildTimeCondition } from "../../../../data-grid/queries/time-condition.ts";
import {
  allOf,
  isAmong,
  isNotAmong,
  type MaybeCondition,
  where,
} from "../../../../data-grid/queries/ui-filters.ts";
import { type ReadingScope, readingScopeOf } from "../../../../reading-scope/reading-scope.ts";
import { findHiddenDatastores } from "../../../../reading-scope/visible-datastores.ts";

export interface RecentBlocksRequest {
  readonly vaultId: string;
  /** Without them: those of the project, or all where there is none. */
  readonly datastoreIds?: readonly number[] | undefined;
  readonly projectId?: number | undefined;
  readonly timeColumn: "ctime" | "mtime";
  /** Epoch milliseconds. */
  readonly after: number;
  readonly before: number;
  readonly limit: number;
}

export interface RecentBlock {
  readonly content: string;
  readonly datastore: number;
  readonly time: number;
}

/** A single text can have many megabytes. */
const MOST_CHARACTERS = 20_000;

/** The newest blocks that an AI may read, the newest first. Of long ones, they have the beginning. */
export async function readRecentBlocks(
  context: ExecutionContext,
  dbInfra: DatabaseInfrastructure,
  { vaultId, timeColumn, after, before, limit, ...request }: RecentBlocksRequest,
): Promise<RecentBlock[]> {
  const vault = new DatabaseAPI(context, dbInfra).vault(vaultId);
  const reader = readingScopeOf({ ctx: context, surface: "mcp" }, vaultId);
  const isInScope = findScopeCondition(vault, request, reader);
  if (isInScope === "nothing") return [];
  const time = sql.ref(`block.${timeColumn}`);
  const isInTime = buildTimeCondition({ field: timeColumn, operator: "between", value: [after, before] });
  const blocks = await readInThread(
    vault,
    sql<RecentBlock & { readonly _id: number }>`
      SELECT _id, substr(content, 1, ${MOST_CHARACTERS}) AS content, datastore, ${time} AS time FROM block
      ${where(allOf([isInScope, isInTime]))} ORDER BY ${time} DESC LIMIT ${limit}`,
  );
  return withReadableContent(vault.raw, blocks, { mostCharacters: MOST_CHARACTERS });
}

function findScopeCondition(
  vault: QueryConnection,
  { datastoreIds, projectId }: Pick<RecentBlocksRequest, "datastoreIds" | "projectId">,
  { datastoreIds: readable, isForAi }: ReadingScope,
): MaybeCondition | "nothing" {
  const asked = datastoreIds ?? (projectId === undefined ? undefined : listOfProject(vault, projectId));
  const wanted = asked && readable ? asked.filter((id) => readable.includes(id)) : (asked ?? readable);
  const hidden = findHiddenDatastores(vault.raw, { isForAi, ...(wanted && { datastoreIds: wanted }) });
  if (!wanted) return isNotAmong("block.datastore", [...hidden]);
  const visible = wanted.filter((id) => !hidden.has(id));
  return visible.length > 0 ? isAmong("block.datastore", visible) : "nothing";
}

function listOfProject(vault: QueryConnection, projectId: number): number[] {
  const sql = "SELECT DISTINCT datastore_id AS id FROM v_project_scope_datastores WHERE project_id = ?";
  return vault.all<{ id: number }>(sql, projectId).map(({ id }) => id);
}
