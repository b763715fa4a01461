import type { MarkdownProjectionSummary } from "../pipeline/markdown-projection-summary.ts";
import { stringifyInPieces } from "./stringify-in-pieces.ts";

export const PACKAGE_SIDECAR_FILENAME = "_package.json";

/** What a source that is given back lacks of the original. */
export interface ReconstructionLossinessNote {
  readonly code: string;
  readonly message: string;
}

/** Describes a package to whoever finds it. */
export interface PackageSidecar {
  readonly schemaVersion: 1;
  readonly kestruneVersion: string;
  readonly exportedAt: string;
  readonly exportId: string;
  readonly qualityScore?: number;
  readonly datastore: {
    readonly name: string;
    readonly guid: string;
    readonly sourceFormat: string;
    readonly blockCount: number;
  };
  readonly package: { readonly files: readonly string[]; readonly totalSizeBytes: number };
  readonly projection?: MarkdownProjectionSummary;
  readonly csv?: { readonly variant: "raw" | "transform-flattened" };
  /** For a datastore that is given back as the files from which it was imported. */
  readonly reconstruction?: {
    readonly datasource: string;
    readonly wireFormat: string;
    readonly wireFormatVersion?: string;
    readonly emitterVersion: string;
    readonly lossinessNotes: readonly ReconstructionLossinessNote[];
    readonly byteFidelity: { readonly filesMatchingSourceArchive: number; readonly filesRegenerated: number };
  };
}

/** The text is part of the package's size, as long as it is while the size is 0. */
export function countSidecarIn(sidecar: PackageSidecar): PackageSidecar {
  const text = JSON.stringify(withTotal(sidecar, 0), null, 2);
  return withTotal(sidecar, sidecar.package.totalSizeBytes + Buffer.byteLength(text));
}

/** In pieces, as a package can have hundreds of thousands of files. Writing them twice takes less than keeping them. */
export function serializeSidecar(sidecar: PackageSidecar): Iterable<string> {
  let total = sidecar.package.totalSizeBytes;
  for (const piece of stringifyInPieces(withTotal(sidecar, 0))) total += Buffer.byteLength(piece);
  return stringifyInPieces(withTotal(sidecar, total));
}

function withTotal(sidecar: PackageSidecar, totalSizeBytes: number): PackageSidecar {
  return { ...sidecar, package: { files: sidecar.package.files, totalSizeBytes } };
}
