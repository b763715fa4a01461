/*
 * Translates between paths relative to a vault and absolute ones. The vault's data folder is asked
 * for on each call and not kept here, so a moved folder counts from the next call on. An unknown
 * vault makes the lookup fail, and with it the translation.
 */
import { join, relative } from "node:path";
import { isInside } from "../guards/is-inside.ts";
import { requireVaultFolder } from "../guards/require-vault-folder.ts";
import type { VaultService } from "./vault-service.ts";

type Vaults = Pick<VaultService, "getVaultDataPath" | "getVaultDatabasePath">;

/** Turns paths below a vault's data folder into absolute ones and back. */
export class VaultPathResolver {
  readonly #vaults: Vaults;

  constructor(vaults: Vaults) {
    this.#vaults = vaults;
  }

  async resolve(vaultId: string, relativePath: string): Promise<string> {
    // `join` takes a leading slash as part of the relative path: "/notes/a.md" in "/v" becomes
    // "/v/notes/a.md".
    return join(await this.#vaults.getVaultDataPath(vaultId), relativePath);
  }

  async resolveMany(vaultId: string, relativePaths: readonly string[]): Promise<string[]> {
    // One lookup serves the whole list, so all results lie in the same folder.
    const folder = await this.#vaults.getVaultDataPath(vaultId);
    return relativePaths.map((relativePath) => join(folder, relativePath));
  }

  /** Fails while the vault's data folder isn't there. */
  async requireFolder(vaultId: string): Promise<void> {
    const path = await this.#vaults.getVaultDataPath(vaultId);
    await requireVaultFolder({ id: vaultId, path, databasePath: this.#vaults.getVaultDatabasePath(vaultId) });
  }

  async relativize(vaultId: string, absolutePath: string): Promise<string> {
    const folder = await this.#vaults.getVaultDataPath(vaultId);
    // Checked first, because `relative` would answer an outside path with a "../" one instead of
    // failing.
    if (!isInside(folder, absolutePath)) {
      throw new Error(`Path is not within vault: ${absolutePath} (vault: ${folder})`);
    }
    return relative(folder, absolutePath);
  }

  async isWithinVault(vaultId: string, absolutePath: string): Promise<boolean> {
    // Any failure counts as no, also that of an unknown vault.
    return this.relativize(vaultId, absolutePath).then(
      () => true,
      () => false,
    );
  }
}
