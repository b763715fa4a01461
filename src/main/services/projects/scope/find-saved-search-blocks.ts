import { comparedQuery } from "../../../../../shared/search/compared-text.ts";
import { toQuery } from "../../../../../shared/search/query-text.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { DATASTORES_OPEN_TO_AI } from "../../../database/vault/schema/open-to-ai.ts";
import { isSearched } from "../../../database/vault/schema/unsearched-blocks.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { isAmong } from "../../data-grid/queries/ui-filters.ts";
import { findTexts } from "../../search/full-text/find-texts.ts";

/** What projects ask of a vault in its thread. */
export const PROJECT_QUERIES = { savedSearchBlocks: findSavedSearchBlocks };

export interface SavedSearch {
  /** In SQLite's full-text syntax, unless there is a query. Otherwise it is taken as typed. */
  readonly targetId: string;
  /** As somebody typed it. */
  readonly query?: string | undefined;
}

/** A block as its source knows it: it may get another number. */
export interface FoundBlock {
  readonly datastoreId: number;
  readonly sourceUid: string;
}

const MAX_BLOCKS = 1000;

const OPEN_DATASTORES = `${DATASTORES_OPEN_TO_AI}
  AND datastore.source_domain IS NOT 'project' AND datastore.status <> 'deleting'`;

/**
 * The best of the blocks that the search finds in the window as well, as far as the AI may know of them. What is written in
 * projects is never found: it is for the project's own agent alone.
 */
function findSavedSearchBlocks(vault: QueryConnection, { targetId, query }: SavedSearch): FoundBlock[] {
  if (query !== undefined) return findAsInWindow(vault, query);
  try {
    return findByExpression(vault, targetId);
  } catch (error) {
    // Assistants write what they look for as people do: "ada@example.org" is no expression.
    if (hasErrorCode(error, "SQLITE_ERROR")) return findAsInWindow(vault, targetId);
    throw error;
  }
}

function findAsInWindow(vault: QueryConnection, query: string): FoundBlock[] {
  const datastores = vault.all<{ _id: number }>(OPEN_DATASTORES).map(({ _id }) => _id);
  const search = {
    query: toQuery(query),
    scope: isAmong("block.datastore", datastores),
    isByDatastore: true,
  };
  const { ranked } = findTexts(vault, search, [], { limit: MAX_BLOCKS, offset: 0 });
  return vault.all<FoundBlock>(
    `SELECT datastore AS datastoreId, source_uid AS sourceUid FROM block
     WHERE _id IN (SELECT value FROM json_each(?))`,
    JSON.stringify(ranked.map(({ _id }) => _id)),
  );
}

function findByExpression(vault: QueryConnection, expression: string): FoundBlock[] {
  return vault.all<FoundBlock>(
    `SELECT block.datastore AS datastoreId, block.source_uid AS sourceUid
     FROM fts_block JOIN block ON block._id = fts_block.rowid
     WHERE fts_block MATCH ? AND block.datastore IN (${OPEN_DATASTORES})
       AND ${isSearched("block._id")}
     LIMIT ${MAX_BLOCKS}`,
    comparedQuery(expression),
  );
}
