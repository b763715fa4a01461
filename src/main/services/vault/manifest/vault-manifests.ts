import { join } from "node:path";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { CURRENT_VAULT_SCHEMA_VERSION } from "../../../database/vault/schema/vault-schema-version.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import { isVaultFolder, type VaultPlace } from "../../../filesystem/guards/require-vault-folder.ts";
import { noteFolderMarked, readFolderTraces } from "../../../filesystem/vaults/folder-traces.ts";
import type { VaultService, VaultSummary } from "../../../filesystem/vaults/vault-service.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { pathExists } from "../../../libs/path-exists.ts";
import { wait } from "../../../libs/wait.ts";
import { VAULT_DATA_ENTRIES } from "../vault-data-folder.ts";
import { backfillMissingVaultManifests } from "./backfill-missing-vault-manifests.ts";
import { updateVaultManifest } from "./derive-vault-manifest.ts";
import { saveSourceNotes } from "./source-notes.ts";

/** Gives nothing for a vault whose database can't be used. */
type VaultConnector = (vaultId: string) => QueryConnection | undefined;

const DB_SCHEMA_VERSION = String(CURRENT_VAULT_SCHEMA_VERSION);

/** To describe a folder of a thousand sources takes long, and a thousand imports in a row change it all the time. */
const REST_PER_WORK = 5;
const LONGEST_REST_MS = 10_000;

/** Keeps the manifests in the data folders of registered vaults. */
export class VaultManifests {
  readonly #vaults: VaultService;
  readonly #logger: NamedLogger;
  readonly #connect: VaultConnector;
  readonly #waiting = new Set<string>();
  #lastRefresh: Promise<void> = Promise.resolve();
  #restEndsAt = 0;
  #haste = new AbortController();

  constructor(vaults: VaultService, logger: NamedLogger, connect: VaultConnector) {
    this.#vaults = vaults;
    this.#logger = logger;
    this.#connect = connect;
  }

  /** To be called before anything else gets into a vault's new folder: without a manifest, it doesn't pass for the vault's. */
  async begin(
    { id: vaultId, name: vaultName }: Pick<VaultSummary, "id" | "name">,
    path: string,
  ): Promise<void> {
    await updateVaultManifest(path, { vaultId, vaultName, dbSchemaVersion: DB_SCHEMA_VERSION });
  }

  /** Describes the vault's folder as it is now. Never fails. */
  refresh(vaultId: string): Promise<void> {
    if (this.#waiting.has(vaultId)) return this.#lastRefresh;
    this.#waiting.add(vaultId);
    // Of two at once, the older description could be written last.
    this.#lastRefresh = this.#lastRefresh.then(async () => {
      await wait(Math.max(0, this.#restEndsAt - performance.now()), this.#haste.signal).catch(() => {});
      this.#waiting.delete(vaultId);
      const startedAt = performance.now();
      try {
        const vault = await this.#vaults.getVault(vaultId);
        if (!vault || !(await isVaultFolder(this.#locate(vault)))) return;
        await this.begin(vault, vault.path);
        const database = this.#connect(vaultId);
        if (!database) return;
        await saveSourceNotes(vault.path, database);
        if (!this.#isMarked(vault)) await writeWithoutStalling(() => this.#open(vaultId), noteFolderMarked);
      } catch (error) {
        const details = { vaultId, error: messageOf(error) };
        this.#logger.warn("[VaultSubSystem] Could not update the vault's manifest", details);
      }
      const endedAt = performance.now();
      this.#restEndsAt = endedAt + Math.min(REST_PER_WORK * (endedAt - startedAt), LONGEST_REST_MS);
    });
    return this.#lastRefresh;
  }

  /** For who is about to delete a data folder: a manifest that is still being written would stay in it. */
  whenSettled(): Promise<void> {
    const haste = this.#haste;
    haste.abort();
    return this.#lastRefresh.then(() => {
      if (this.#haste === haste) this.#haste = new AbortController();
    });
  }

  /** Gives the user's vaults a manifest where they have none. Never fails. */
  async backfill(userId: string): Promise<void> {
    try {
      await backfillMissingVaultManifests({
        listVaults: () => this.#listThoseInPlace(userId),
        manifestExists: ({ dataPath }) => hasManifest(dataPath),
        rebuildManifest: ({ id, dataPath }) => updateVaultManifest(dataPath, { vaultId: id }),
        logger: this.#logger,
      });
      for (const vault of await this.#vaults.getUserVaults(userId)) {
        const hasNotes = await pathExists(join(vault.path, VAULT_DATA_ENTRIES.sources));
        if (!hasNotes || !this.#isMarked(vault)) await this.refresh(vault.id);
      }
    } catch (error) {
      this.#logger.warn("[VaultSubSystem] Vault manifest backfill pass failed", {
        event: "vault-manifest-backfill-pass-failed",
        error: messageOf(error),
      });
    }
  }

  async #listThoseInPlace(userId: string): Promise<{ id: string; dataPath: string }[]> {
    const vaults = await this.#vaults.getUserVaults(userId);
    const areInPlace = await Promise.all(vaults.map((vault) => isVaultFolder(this.#locate(vault))));
    return vaults.filter((_, index) => areInPlace[index]).map(({ id, path }) => ({ id, dataPath: path }));
  }

  /** The folder that the application has given a vault by itself needs no mark. */
  #isMarked(vault: VaultSummary): boolean {
    const { id, path } = vault;
    const traces = readFolderTraces(this.#vaults.getVaultDatabasePath(id));
    return path === this.#vaults.getDefaultDataPath(id) || !traces || traces.isMarked;
  }

  #locate({ id, path }: VaultSummary): VaultPlace {
    return { id, path, databasePath: this.#vaults.getVaultDatabasePath(id) };
  }

  #open(vaultId: string): QueryConnection {
    const database = this.#connect(vaultId);
    if (!database) throw new Error(`The database of the vault can't be used: ${vaultId}`);
    return database;
  }
}

const hasManifest = (folder: string): Promise<boolean> =>
  pathExists(join(folder, VAULT_DATA_ENTRIES.manifest)).catch(() => false);
