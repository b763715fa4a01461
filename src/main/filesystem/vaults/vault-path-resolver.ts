import { join, relative } from "node:path";
import { isInside } from "../guards/is-inside.ts";
import type { VaultService } from "./vault-service.ts";

/** Turns paths below a vault's data folder into absolute ones and back. */
export class VaultPathResolver {
  readonly #vaults: Pick<VaultService, "getVaultDataPath">;

  constructor(vaults: Pick<VaultService, "getVaultDataPath">) {
    this.#vaults = vaults;
  }

  async resolve(vaultId: string, relativePath: string): Promise<string> {
    return join(await this.#vaults.getVaultDataPath(vaultId), relativePath);
  }

  async resolveMany(vaultId: string, relativePaths: readonly string[]): Promise<string[]> {
    const folder = await this.#vaults.getVaultDataPath(vaultId);
    return relativePaths.map((relativePath) => join(folder, relativePath));
  }

  async relativize(vaultId: string, absolutePath: string): Promise<string> {
    const folder = await this.#vaults.getVaultDataPath(vaultId);
    if (!isInside(folder, absolutePath)) {
      throw new Error(`Path is not within vault: ${absolutePath} (vault: ${folder})`);
    }
    return relative(folder, absolutePath);
  }

  async isWithinVault(vaultId: string, absolutePath: string): Promise<boolean> {
    return this.relativize(vaultId, absolutePath).then(
      () => true,
      () => false,
    );
  }
}
