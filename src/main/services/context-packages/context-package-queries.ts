import type { QueryConnection } from "../../database/connection/query-connection.ts";
import { resolveSelection } from "../source-selection/queries/resolve-selection.ts";
import { type ChunkingRequest, chunkProjectionSources } from "./chunks/chunk-projection-sources.ts";

/** What threads do for packages, and for whoever else takes sources out of a vault. */
export const CONTEXT_PACKAGE_QUERIES = {
  selectedSources: resolveSelection,
  packageChunks: (_vault: QueryConnection, request: ChunkingRequest) => chunkProjectionSources(request),
};
