import type { MarkdownProjectionSummary } from "../pipeline/markdown-projection-summary.ts";

export const PACKAGE_SIDECAR_FILENAME = "_package.json";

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
}

/** Its text counts itself, as long as it is while the total is 0. */
export function serializeSidecar(sidecar: PackageSidecar): string {
  const { files, totalSizeBytes } = sidecar.package;
  const stringify = (total: number) =>
    JSON.stringify({ ...sidecar, package: { files, totalSizeBytes: total } }, null, 2);
  return stringify(totalSizeBytes + Buffer.byteLength(stringify(0)));
}
