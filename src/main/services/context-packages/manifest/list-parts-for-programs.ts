/*
 * Lists the text parts of packages that were made for programs outside, one entry per chunk. The
 * query narrows packages down by their records, then readPackage decides on each as if a program
 * were asking over MCP.
 */
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { toReadingScope } from "../../reading-scope/reading-scope.ts";
import type { PackageReading } from "./read-package.ts";
import { readPackage } from "./read-package.ts";

/** A part of a package's text, as an AI program outside finds it. */
export interface PartForPrograms {
  readonly uri: string;
  /** "Garden", or "Garden (1 of 3)". */
  readonly title: string;
  readonly finalizedAt: string;
}

/**
 * The delivery modes are stored with the job, hence the join. The row id settles ties between
 * equal times.
 */
const PACKAGES = `
  SELECT package.package_id AS packageId, package.metadata_json ->> '$.title' AS title
  FROM vault_context_package AS package JOIN vault_context_package_job AS job ON job.job_id = package.job_id
  WHERE package.status = 'succeeded'
    AND EXISTS (SELECT 1 FROM json_each(job.delivery_json) WHERE value ->> 'mode' = 'mcp-resource')
  ORDER BY package.finalized_at DESC, package._id DESC`;

/** Those that programs would be refused are left out. The newest come first. */
export function listPartsForPrograms(
  vault: QueryConnection,
  { rootDir, vaultId }: Pick<PackageReading, "rootDir" | "vaultId">,
): readonly PartForPrograms[] {
  const reading = {
    rootDir,
    vaultId,
    surface: "mcp",
    reader: toReadingScope(true, undefined, vaultId),
  } as const;
  // With flatMap, a refused package adds nothing and one with three chunks adds three entries.
  return vault.all<{ packageId: string; title: string | null }>(PACKAGES).flatMap(({ packageId, title }) => {
    const found = readPackage(vault, { ...reading, packageId });
    if (!found.success) return [];
    const { chunks, deliveryResults, finalizedAt } = found.manifest;
    // The handle ends in "manifest"; for chunk "a/b" that ending becomes "chunk/a%2Fb", so the
    // slash doesn't split the address.
    const { handle = "" } = deliveryResults.find(({ mode }) => mode === "mcp-resource") ?? {};
    const name = title ?? "Package for an AI program";
    return chunks.map(({ chunkId }, index) => ({
      uri: handle.replace(/manifest$/, `chunk/${encodeURIComponent(chunkId)}`),
      title: chunks.length === 1 ? name : `${name} (${index + 1} of ${chunks.length})`,
      finalizedAt,
    }));
  });
}
