import type { QueryConnection } from "../../../database/connection/query-connection.ts";

export interface SemanticCollection {
  readonly modality: string;
  readonly embedding_dim: number;
  readonly distance_metric: string;
  /** Null until the first vectors commit the collection to their model. "default" means the same. */
  readonly model_key: string | null;
}

export function findSemanticCollection(
  connection: QueryConnection,
  key: string,
): SemanticCollection | undefined {
  return connection.get<SemanticCollection>(
    "SELECT modality, embedding_dim, distance_metric, model_key FROM semantic_collections WHERE key = ?",
    key,
  );
}
