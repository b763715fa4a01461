import { statSync } from "node:fs";
import { DatabaseAPIError } from "../../database-errors.ts";
import { isLeftInCopyOnly } from "../migration-backup-files.ts";

/** Why a vault's database could not be brought to the newest version. */
export interface UpgradeFailure {
  readonly code: string;
  readonly message: string;
}

export interface ClosedVault {
  /** Missing while the vault is being upgraded. */
  readonly failure?: UpgradeFailure;
}

/** Refuses a vault whose database is still of an older version, or is gone while there is a copy. */
export class VaultClosedError extends DatabaseAPIError {
  override readonly name = "VaultClosedError";

  constructor(databasePath: string, reason: string) {
    super(`${databasePath}: ${reason}`, "VAULT_CLOSED");
  }
}

const closed = new Map<string, ClosedVault & { readonly file: number | undefined }>();

/**
 * Keeps everybody from the vault's database until it has been upgraded: the application would misread it and write what
 * belongs to newer tables. That holds for this very file, and until the application ends: the next start tries again.
 */
export function closeVault(databasePath: string, failure?: UpgradeFailure): void {
  closed.set(databasePath, { file: fileNumberOf(databasePath), ...(failure && { failure }) });
}

export function reopenVault(databasePath: string): void {
  closed.delete(databasePath);
}

export function findClosedVault(databasePath: string): ClosedVault | undefined {
  const vault = closed.get(databasePath);
  // One on a drive that was taken away may come back as it was.
  const file = vault && (fileNumberOf(databasePath) ?? vault.file);
  return vault?.file === file ? vault : undefined;
}

/** Whether nobody may open the vault now. */
export const isClosed = (databasePath: string): boolean =>
  findClosedVault(databasePath) !== undefined || isLeftInCopyOnly(databasePath);

export function refuseClosedVault(databasePath: string): void {
  const vault = findClosedVault(databasePath);
  if (vault?.failure) {
    const reason = "the vault could not be brought up to date, so it stays closed";
    throw new VaultClosedError(databasePath, reason);
  }
  if (vault) throw new VaultClosedError(databasePath, "the vault is being brought up to date");
  if (isLeftInCopyOnly(databasePath)) {
    throw new VaultClosedError(databasePath, "the file is damaged or gone, and there is a copy");
  }
}

function fileNumberOf(path: string): number | undefined {
  return statSync(path, { throwIfNoEntry: false })?.ino;
}
