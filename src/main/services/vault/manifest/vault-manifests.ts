import { access } from "node:fs/promises";
import { join } from "node:path";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { CURRENT_VAULT_SCHEMA_VERSION } from "../../../database/vault/schema/vault-schema-version.ts";
import type { VaultService } from "../../../filesystem/vaults/vault-service.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { pathExists } from "../../../libs/path-exists.ts";
import { VAULT_DATA_ENTRIES } from "../vault-data-folder.ts";
import { backfillMissingVaultManifests } from "./backfill-missing-vault-manifests.ts";
import { updateVaultManifest } from "./derive-vault-manifest.ts";
import { saveSourceNotes } from "./source-notes.ts";

/** Gives nothing for a vault whose database can't be used. */
type VaultConnector = (vaultId: string) => QueryConnection | undefined;

/** Keeps the manifests in the data folders of registered vaults. */
export class VaultManifests {
  readonly #vaults: VaultService;
  readonly #logger: NamedLogger;
  readonly #connect: VaultConnector;
  readonly #waiting = new Set<string>();
  #lastRefresh: Promise<void> = Promise.resolve();

  constructor(vaults: VaultService, logger: NamedLogger, connect: VaultConnector) {
    this.#vaults = vaults;
    this.#logger = logger;
    this.#connect = connect;
  }

  /** Describes the vault's folder as it is now. Never fails. */
  refresh(vaultId: string): Promise<void> {
    if (this.#waiting.has(vaultId)) return this.#lastRefresh;
    this.#waiting.add(vaultId);
    // Of two at once, the older description could be written last.
    this.#lastRefresh = this.#lastRefresh.then(async () => {
      this.#waiting.delete(vaultId);
      try {
        const vault = await this.#vaults.getVault(vaultId);
        const dbSchemaVersion = String(CURRENT_VAULT_SCHEMA_VERSION);
        if (!vault) return;
        await updateVaultManifest(vault.path, { vaultId, vaultName: vault.name, dbSchemaVersion });
        const database = this.#connect(vaultId);
        if (database) await saveSourceNotes(vault.path, database);
      } catch (error) {
        const details = { vaultId, error: messageOf(error) };
        this.#logger.warn("[VaultSubSystem] Could not update the vault's manifest", details);
      }
    });
    return this.#lastRefresh;
  }

  /** For who is about to delete a data folder: a manifest that is still being written would stay in it. */
  whenSettled(): Promise<void> {
    return this.#lastRefresh;
  }

  /** Gives the user's vaults a manifest where they have none. Never fails. */
  async backfill(userId: string): Promise<void> {
    try {
      await backfillMissingVaultManifests({
        listVaults: async () =>
          (await this.#vaults.getUserVaults(userId)).map(({ id, path }) => ({ id, dataPath: path })),
        manifestExists: ({ dataPath }) =>
          access(join(dataPath, VAULT_DATA_ENTRIES.manifest)).then(
            () => true,
            () => false,
          ),
        rebuildManifest: ({ id, dataPath }) => updateVaultManifest(dataPath, { vaultId: id }),
        logger: this.#logger,
      });
      for (const { id, path } of await this.#vaults.getUserVaults(userId)) {
        if (!(await pathExists(join(path, VAULT_DATA_ENTRIES.sources)))) await this.refresh(id);
      }
    } catch (error) {
      this.#logger.warn("[VaultSubSystem] Vault manifest backfill pass failed", {
        event: "vault-manifest-backfill-pass-failed",
        error: messageOf(error),
      });
    }
  }
}
