import { ContextPackageManifestSchema } from "../../../../../shared/context-packages/package-manifest.ts";
import type {
  ReadContextPackageArtifact,
  ReadContextPackageManifest,
} from "../../../../../shared/context-packages/package-results.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { sanitizeErrorText } from "../../../libs/sanitize-error-text.ts";
import { readsAll } from "../../reading-scope/reading-scope.ts";
import { ArtifactStore } from "../files/artifact-store.ts";
import { findPackage, type PackageIds } from "../records/find-package.ts";
import { PACKAGE_NOT_FOUND, refusePackage } from "../refuse-package.ts";
import { checkManifestReadable, mayReadSources, type PackageReader } from "./check-manifest-readable.ts";
import { nameIncludedSources } from "./name-included-sources.ts";

export interface PackageReading extends PackageIds, PackageReader {
  /** Where the packages of the vault are. */
  readonly rootDir: string;
}

export interface ArtifactReading extends PackageReading {
  readonly artifactRef?: string | undefined;
  readonly chunkId?: string | undefined;
}

/** A package with sources that the reader may not see isn't there for the reader. */
export function readPackage(vault: QueryConnection, reading: PackageReading): ReadContextPackageManifest {
  const found = findPackage(vault, reading);
  if (!found) return PACKAGE_NOT_FOUND;
  const { packageId, status, manifestArtifactRef } = found;
  if (status !== "succeeded" || !manifestArtifactRef) {
    return refusePackage("package-not-readable", "Context package has not finalized successfully.");
  }
  try {
    const text = new ArtifactStore(reading).readFinalArtifact(packageId, manifestArtifactRef);
    const manifest = ContextPackageManifestSchema.parse(JSON.parse(text));
    if (!mayReadSources(vault, reading.reader, manifest)) return PACKAGE_NOT_FOUND;
    const obstacle = checkManifestReadable(manifest, packageId, reading);
    if (obstacle) return refusePackage("package-not-readable", obstacle);
    return { success: true, manifest: readsAll(reading.reader) ? manifest : nameIncludedSources(manifest) };
  } catch (error) {
    return refusePackage("package-not-readable", sanitizeErrorText(messageOf(error)));
  }
}

export function readPackageArtifact(
  vault: QueryConnection,
  { artifactRef: wantedRef, chunkId, ...reading }: ArtifactReading,
): ReadContextPackageArtifact {
  const found = readPackage(vault, reading);
  if (!found.success) return found;
  const { packageId, chunks } = found.manifest;
  const chunk =
    chunks.find(({ artifactRef }) => artifactRef === wantedRef) ??
    chunks.find((candidate) => candidate.chunkId === chunkId);
  if (!chunk) {
    const message = "Context package artifact was not found in the finalized manifest.";
    return refusePackage("artifact-not-found", message);
  }
  const { artifactRef } = chunk;
  try {
    const content = new ArtifactStore(reading).readFinalArtifact(packageId, artifactRef);
    const byteLength = Buffer.byteLength(content);
    return { success: true, packageId, artifactRef, mimeType: "text/markdown", content, byteLength };
  } catch (error) {
    return refusePackage("artifact-not-found", sanitizeErrorText(messageOf(error)));
  }
}
