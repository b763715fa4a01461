import type { QueryConnection } from "../../database/connection/query-connection.ts";
import { resolveSelection } from "../source-selection/queries/resolve-selection.ts";
import { type ChunkingRequest, chunkProjectionSources } from "./chunks/chunk-projection-sources.ts";
import { findPackagesWith } from "./manifest/find-packages-with.ts";
import { listPartsForPrograms } from "./manifest/list-parts-for-programs.ts";
import { readPackage, readPackageArtifact } from "./manifest/read-package.ts";
import { type ManifestParts, writeManifest } from "./manifest/write-manifest.ts";

/** What threads do for packages: all that grows with their sources. */
export const CONTEXT_PACKAGE_QUERIES = {
  selectedSources: resolveSelection,
  packageChunks: (_vault: QueryConnection, request: ChunkingRequest) => chunkProjectionSources(request),
  packageManifest: (_vault: QueryConnection, parts: ManifestParts) => writeManifest(parts),
  packagesWith: findPackagesWith,
  packagePartsForPrograms: listPartsForPrograms,
  readablePackage: readPackage,
  readablePackageArtifact: readPackageArtifact,
};
