import { stat } from "node:fs/promises";
import { join } from "node:path";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import {
  type ReprocessResolution,
  type ReprocessSourceError,
  resolveReprocessSource,
} from "../../../features/import-v2/orchestration/reprocess/resolve-reprocess-source.ts";
import type { SourceManifest } from "../../../features/import-v2/packages/source-manifest.ts";
import { isInside } from "../../../filesystem/guards/is-inside.ts";
import type { ReconstructionEligibility } from "./source-native-emitter.ts";

/** The vault that is active at this moment. */
export type GetVaultInfra = () => Promise<{ readonly vaultDb: QueryConnection; readonly vaultPath: string }>;

type ArchivedFile = NonNullable<SourceManifest["archive"]["file"]>;
type Ineligible = Extract<ReconstructionEligibility, { eligible: false }>;

const REASONS: Readonly<Record<ReprocessSourceError["code"], Ineligible["reason"]>> = {
  NO_EVENTS: "no-source-archive",
  NO_SOURCE_DATA: "no-source-archive",
  MANIFEST_MISSING: "no-source-archive",
  SOURCE_FILE_MISSING: "no-source-archive",
  MANIFEST_INVALID: "archive-corrupted",
};

export async function resolveArchive(
  getVaultInfra: GetVaultInfra,
  datastoreId: string,
): Promise<ReprocessResolution> {
  const { vaultDb, vaultPath } = await getVaultInfra();
  return resolveReprocessSource(vaultDb, vaultPath, datastoreId);
}

export const mapResolutionErrorToEligibility = ({
  code,
}: Pick<ReprocessSourceError, "code">): Ineligible => ({ eligible: false, reason: REASONS[code] });

/** Tells the first file that is not as large as it was when it was archived. */
export async function findArchiveSizeMismatch(
  dataDir: string,
  files: readonly ArchivedFile[],
): Promise<Ineligible | undefined> {
  for (const { name, sizeBytes } of files) {
    const actualSize = await stat(joinArchived(dataDir, name)).then(
      ({ size }) => size,
      () => -1,
    );
    if (actualSize === sizeBytes) continue;
    const detail = `Archive file '${name}' size mismatch: manifest declares ${sizeBytes} bytes, actual is ${actualSize} bytes.`;
    return { eligible: false, reason: "archive-corrupted", detail };
  }
  return undefined;
}

/** Manifests are files that anybody may have changed: their names must not lead out of the folder. */
export function joinArchived(folder: string, name: string): string {
  const path = join(folder, name);
  if (path === folder || !isInside(folder, path)) throw new Error(`Not a name of an archived file: ${name}`);
  return path;
}
