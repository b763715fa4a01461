import { closeVault, findClosedVault, reopenVault } from "../../../database/vault/upgrade/closed-vaults.ts";

/** Keeps everybody else from a vault's database until another one is in its place, or the work has failed. */
export async function whileVaultIsClosed<Result>(
  databasePath: string,
  work: () => Promise<Result>,
): Promise<Result> {
  const earlier = findClosedVault(databasePath);
  closeVault(databasePath, earlier?.failure);
  try {
    const result = await work();
    reopenVault(databasePath);
    return result;
  } catch (error) {
    // One that could not be upgraded stays closed.
    if (!earlier) reopenVault(databasePath);
    throw error;
  }
}
