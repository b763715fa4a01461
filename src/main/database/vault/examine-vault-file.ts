import { existsSync } from "node:fs";
import { isDamagedFileError } from "../connection/file-fault.ts";
import { passesQuickCheck } from "./passes-quick-check.ts";
import { probeVaultDatabase } from "./probe-vault-database.ts";
import { CURRENT_VAULT_SCHEMA_VERSION } from "./schema/vault-schema-version.ts";

export type VaultFileState = "sound" | "damaged" | "newer";

/** Reads the whole file, which takes seconds with a large vault: not for the main thread. */
export function examineVaultFile(path: string): VaultFileState {
  if (!existsSync(path)) return "damaged";
  try {
    const { version, isUninitialized } = probeVaultDatabase(path);
    if (version > CURRENT_VAULT_SCHEMA_VERSION) return "newer";
    return !isUninitialized && passesQuickCheck(path) ? "sound" : "damaged";
  } catch (error) {
    if (isDamagedFileError(error)) return "damaged";
    throw error;
  }
}
