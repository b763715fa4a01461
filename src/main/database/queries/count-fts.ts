import { sql } from "kysely";
import { messageOf } from "../../libs/message-of.ts";
import type { DatabaseAPI } from "../database-api.ts";
import { DatabaseAPIError } from "../database-errors.ts";
import type { TableDefinition } from "../tables/table-definition.ts";
import { buildFtsExpression, type FtsConditions, type FtsQueryMode, matchingRows } from "./fts-query.ts";
import { readInThread } from "./read-in-thread.ts";

export interface FtsCountOptions extends FtsConditions {
  readonly queryMode?: FtsQueryMode;
  /** Needed where `where` names its columns. */
  readonly sourceTable?: TableDefinition;
}

/** How many rows match the query, for whoever shows some of them with `searchFTS`. */
export async function countFTS(
  api: DatabaseAPI,
  database: string,
  ftsTable: string,
  query: string,
  { queryMode, sourceTable, ...conditions }: FtsCountOptions = {},
): Promise<number> {
  api.checkTableAccess(database, ftsTable, "read");
  api.trackQuery(database, "read");
  const connection = api.get(database);
  const { expression } = buildFtsExpression(query, queryMode);
  try {
    const matching = matchingRows(ftsTable, sourceTable, expression, conditions);
    const [row] = await readInThread(
      connection,
      sql<{ count: number }>`SELECT count(*) AS count ${matching}`,
    );
    return row!.count;
  } catch (error) {
    throw new DatabaseAPIError(`FTS5 count failed: ${messageOf(error)}`, "FTS_COUNT_ERROR", error);
  }
}
