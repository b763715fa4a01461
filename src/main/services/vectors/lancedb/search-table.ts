import type { Table } from "@lancedb/lancedb";
import type { VectorDistanceMetric, VectorQueryParams, VectorQueryResult } from "../vector-record.ts";
import { readShape } from "./collection-rows.ts";
import { matchValues } from "./match-values.ts";

const DISTANCE_TYPES = { cosine: "cosine", euclidean: "l2", dotproduct: "dot" } as const;
const FILTER_COLUMNS = new Set(["blockId", "vaultId", "id"]);
const COLUMNS = ["id", "blockId", "vaultId", "document", "_distance"];

interface Hit {
  readonly id: string;
  readonly blockId: string;
  readonly vaultId: string;
  readonly datastoreId?: string | null;
  readonly document: string | null;
  readonly _distance?: number;
  readonly vector?: Iterable<number>;
}

/** Finds the nearest vectors, the nearest first. */
export async function searchTable(
  table: Table,
  metric: VectorDistanceMetric,
  { embedding, nResults, where = {}, datastoreIds, includeVector }: VectorQueryParams,
  toScore: (distance: number) => number,
): Promise<VectorQueryResult[]> {
  if (datastoreIds?.length === 0) return [];
  const { namesDatastores } = await readShape(table);
  const columns = [
    ...COLUMNS,
    ...(namesDatastores ? ["datastoreId"] : []),
    ...(includeVector ? ["vector"] : []),
  ];
  const search = table
    .vectorSearch(Float32Array.from(embedding))
    .column("vector")
    .distanceType(DISTANCE_TYPES[metric])
    .limit(nResults)
    .select(columns);
  const conditions = Object.entries(where).flatMap(([column, value]) =>
    FILTER_COLUMNS.has(column) && typeof value === "string" ? [matchValues(column, [value])] : [],
  );
  if (datastoreIds && namesDatastores) conditions.push(matchValues("datastoreId", datastoreIds));
  if (conditions.length > 0) search.where(conditions.join(" AND "));
  const hits: Hit[] = await search.toArray();
  return hits.map(({ id, blockId, vaultId, datastoreId, document, _distance = 0, vector }) => ({
    id,
    score: toScore(_distance),
    metadata: { blockId, vaultId, ...(datastoreId && { datastoreId }) },
    ...(document !== null && { document }),
    ...(includeVector && vector && { vector: [...vector] }),
  }));
}
