import { join } from "node:path";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import {
  type ReprocessSourceError,
  resolveReprocessSource,
} from "../../../features/import-v2/orchestration/reprocess/resolve-reprocess-source.ts";
import { runPackageTask } from "../../../features/import-v2/orchestration/run-package-task.ts";
import type { SourceFiles } from "./find-source-files.ts";
import type { ReconstructionEligibility } from "./source-native-emitter.ts";
import { tellLostFile } from "./tell-lost-file.ts";

/** The vault that is active at this moment. */
export type GetVaultInfra = () => Promise<{
  readonly vaultDb: QueryConnection;
  readonly vaultPath: string;
  readonly databasePath: string;
}>;

export type ArchiveResolution =
  | { readonly ok: true; readonly source: SourceFiles }
  | { readonly ok: false; readonly error: ReprocessSourceError };

type Ineligible = Extract<ReconstructionEligibility, { eligible: false }>;

const REASONS: Readonly<Record<ReprocessSourceError["code"], Ineligible["reason"]>> = {
  NO_EVENTS: "no-source-archive",
  NO_SOURCE_DATA: "no-source-archive",
  MANIFEST_MISSING: "no-source-archive",
  SOURCE_FILE_MISSING: "no-source-archive",
  MANIFEST_INVALID: "archive-corrupted",
};

/** Finds all from which the datastore has entries. It fails only when no copy is left of any of that. */
export async function resolveArchive(
  getVaultInfra: GetVaultInfra,
  datastoreGuid: string,
): Promise<ArchiveResolution> {
  const { vaultDb, vaultPath, databasePath: vaultDbPath } = await getVaultInfra();
  const newest = await resolveReprocessSource(vaultDb, vaultPath, datastoreGuid);
  // Nobody knows what else is damaged.
  if (!newest.ok && newest.error.code === "MANIFEST_INVALID") return newest;
  const datastoreDir = join(vaultPath, "datastores", datastoreGuid);
  const source = await runPackageTask("findSourceFiles", { vaultDbPath, datastoreGuid, datastoreDir });
  if (source) return { ok: true, source };
  return newest.ok
    ? { ok: false, error: { code: "NO_SOURCE_DATA", message: "The archive has no files" } }
    : newest;
}

export const mapResolutionErrorToEligibility = ({
  code,
}: Pick<ReprocessSourceError, "code">): Ineligible => ({ eligible: false, reason: REASONS[code] });

export function checkFiles({ damage, lost }: SourceFiles): ReconstructionEligibility {
  if (damage !== undefined) return { eligible: false, reason: "archive-corrupted", detail: damage };
  return { eligible: true, ...(lost.length > 0 && { lacks: lost.map(tellLostFile) }) };
}
