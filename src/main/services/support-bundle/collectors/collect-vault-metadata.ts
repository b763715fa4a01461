/*
 * Describes a vault from the context that is passed in and asks the file system only for the size
 * of its database. If that fails, the size is null and the other values still come through. Both
 * paths are redacted here.
 */
import { stat } from "node:fs/promises";
import { redactDiagnosticString } from "../redaction/redact-diagnostics.ts";

export interface VaultDiagnosticContext {
  readonly id: string;
  readonly name: string;
  readonly dbPath: string;
  readonly dataPath: string;
  readonly createdAt: number;
  readonly updatedAt: number;
  readonly lastAccessedAt?: number;
}

export async function collectVaultMetadata(vault: VaultDiagnosticContext) {
  const { id, name, dbPath, dataPath, createdAt, updatedAt, lastAccessedAt } = vault;
  return {
    vaultId: id,
    name,
    createdAt,
    updatedAt,
    lastAccessedAt,
    databasePath: redactDiagnosticString(dbPath),
    dataPath: redactDiagnosticString(dataPath),
    databaseSizeBytes: await stat(dbPath).then(
      ({ size }) => size,
      () => null,
    ),
    collectedAt: new Date().toISOString(),
  };
}
