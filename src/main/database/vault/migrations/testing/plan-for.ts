import { CURRENT_VAULT_SCHEMA_VERSION } from "../../schema/vault-schema-version.ts";
import type { MigrationPipelinePayload } from "../migration-pipeline.ts";

/** The worker's task of bringing these databases to the newest version. */
export function planFor(
  ...vaults: readonly { dbPath: string; currentVersion: number }[]
): MigrationPipelinePayload {
  const totals = { totalWeight: 1, requiresBackup: false };
  return {
    pipelineId: "pipeline",
    appDataPath: "/data",
    plan: {
      ...totals,
      totalMigrations: vaults.reduce(
        (sum, { currentVersion }) => sum + CURRENT_VAULT_SCHEMA_VERSION - currentVersion,
        0,
      ),
      batches: vaults.map((vault) => ({
        ...totals,
        ...vault,
        schemaType: "vault",
        dbName: "Letters",
        targetVersion: CURRENT_VAULT_SCHEMA_VERSION,
      })),
    },
  };
}
