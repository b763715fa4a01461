import type { UiFilter, UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import type { ResearchHit } from "../../../../../shared/vault-query/vault-query-envelope.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { withReadableContent } from "../../../database/vault/readable-content.ts";
import { buildBlockScope, countBlocks } from "../../data-grid/queries/block-filters.ts";
import { executeBlocksUiQuery } from "../../data-grid/queries/block-list.ts";
import { allOf, isNotAmong } from "../../data-grid/queries/ui-filters.ts";
import type { ReadingScope } from "../../reading-scope/reading-scope.ts";
import { isVisible } from "../../reading-scope/visible-blocks.ts";
import { findHiddenDatastores } from "../../reading-scope/visible-datastores.ts";
import { findProjectInternalDatastores } from "../../search/full-text/search-vault-texts.ts";
import { joinRepetitions } from "../reading/find-repetitions.ts";
import { placeTexts } from "../reading/place-texts.ts";
import { excerptOf } from "../shorten-content.ts";
import { toBlockUri, toIsoText } from "../to-research-hit.ts";
import { takeOwnTime } from "./take-own-time.ts";
import { leavesOutUndated } from "./undated-left-out.ts";

export interface FilteredBlocksRequest {
  readonly filters: readonly UiFilter[];
  readonly sort: UiSort;
  readonly limit: number;
  readonly offset: number;
  readonly reader: ReadingScope;
}

export interface FilteredBlocks {
  readonly hits: readonly ResearchHit[];
  /** Those that the reader may know of, but whose blocks belong to an editor. */
  readonly projectInternal: readonly number[];
  /** Whether entries are missing whose date nobody knows. */
  readonly isUndatedLeftOut: boolean;
}

export interface BlockCount extends Pick<FilteredBlocks, "isUndatedLeftOut"> {
  readonly total: number;
}

export interface BlockCountRequest extends Pick<FilteredBlocksRequest, "filters" | "reader"> {}

/** What the actions that filter and count ask of a vault. Each runs in the vault's thread. */
export const FILTER_QUERIES = { filteredBlocks, blockCount, projectInternalDatastores };

/** Those that the reader may know of. */
function projectInternalDatastores(
  db: QueryConnection,
  { reader }: Pick<FilteredBlocksRequest, "reader">,
): number[] {
  const hidden = findHiddenDatastores(db.raw, reader);
  return [...findProjectInternalDatastores(db)].filter((id) => !hidden.has(id));
}

function filteredBlocks(db: QueryConnection, request: FilteredBlocksRequest): FilteredBlocks {
  const { filters, sort, limit, offset, reader } = request;
  const hidden = findHiddenDatastores(db.raw, reader);
  const internal = [...findProjectInternalDatastores(db)];
  const shown = allOf([isVisible(db.raw, reader), isNotAmong("block.datastore", internal)]);
  const { others, isInTime } = takeOwnTime(db, filters);
  const { rows } = executeBlocksUiQuery(db, others, [sort], { limit, offset }, allOf([shown, isInTime]));
  const ids = joinRepetitions(
    db,
    rows.map(({ _id }) => _id),
  );
  const places = placeTexts(db, ids);
  const byId = new Map(withReadableContent(db.raw, rows).map((row) => [row._id, row]));
  const found = ids.map((id) => byId.get(id)!);
  const hits = found.map((row) => ({
    ...places.get(row._id),
    id: row._id,
    sourceUid: row.sourceUid,
    uri: toBlockUri(row._id),
    datastoreId: row.datastoreId,
    datastoreName: row.datastoreName,
    ...(row.datasourceName && { datasourceName: row.datasourceName }),
    ctime: toIsoText(row.createdTime.getTime()),
    mtime: toIsoText(row.editedTime.getTime()),
    excerpt: excerptOf(row.content),
  }));
  return {
    hits,
    projectInternal: internal.filter((id) => !hidden.has(id)),
    isUndatedLeftOut: leavesOutUndated(db, filters, shown),
  };
}

function blockCount(db: QueryConnection, { filters, reader }: BlockCountRequest): BlockCount {
  const shown = isVisible(db.raw, reader);
  const { others, isInTime } = takeOwnTime(db, filters);
  return {
    total: countBlocks(db, buildBlockScope(db, others, allOf([shown, isInTime]))),
    isUndatedLeftOut: leavesOutUndated(db, filters, shown),
  };
}
