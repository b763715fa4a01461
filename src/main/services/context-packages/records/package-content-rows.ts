import type { PackageChunk } from "../../../../../shared/context-packages/package-manifest.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { StagedArtifact } from "../files/artifact-store.ts";

// Each list comes as one parameter.
const INSERT_ARTIFACTS = `
  INSERT INTO vault_context_package_artifact
    (package_id, artifact_ref, kind, relative_path, mime_type, byte_length, sha256, created_at)
  SELECT value ->> 'packageId', value ->> 'storedRef', value ->> 'kind', 'final/' || (value ->> 'storedRef'),
    value ->> 'mimeType', value ->> 'byteLength', value ->> 'sha256', ?
  FROM json_each(?)`;

const INSERT_CHUNKS = `
  INSERT INTO vault_context_package_chunk
    (package_id, chunk_id, artifact_ref, chunk_index, token_estimate, byte_length, citation_handles_json)
  SELECT ?, value ->> 'chunkId', value ->> 'artifactRef', value ->> 'index', value ->> 'tokenEstimate',
    value ->> 'byteLength', value -> 'citationHandles'
  FROM json_each(?)`;

/** The manifest is the only artifact that is no chunk. */
export function insertArtifacts(
  rows: QueryConnection,
  artifacts: readonly StagedArtifact[],
  now: number,
): void {
  const values = artifacts.map(({ packageId, artifactRef, mimeType, byteLength, sha256 }) => ({
    packageId,
    mimeType,
    byteLength,
    sha256,
    // All packages have files of the same names, and a stored reference names one of them.
    storedRef: `${packageId}/${artifactRef}`,
    kind: mimeType === "application/json" ? "manifest" : "chunk",
  }));
  rows.run(INSERT_ARTIFACTS, now, JSON.stringify(values));
}

export function insertChunks(
  rows: QueryConnection,
  packageId: string,
  chunks: readonly PackageChunk[],
): void {
  rows.run(INSERT_CHUNKS, packageId, JSON.stringify(chunks));
}
