import { randomUUID } from "node:crypto";
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import type { VaultDatabaseSQLite, VaultRecord } from "../../database/vault/vault-database-sqlite.ts";
import { InvalidPathError } from "../paths/file-system-errors.ts";
import { isValidVaultId } from "../paths/path-parser.ts";

export interface VaultServiceConfig {
  /** The platform's user-data folder. */
  readonly appDataPath: string;
}

export interface VaultSummary {
  readonly id: string;
  /** The data folder. */
  readonly path: string;
  readonly name: string;
}

export interface VaultInfo {
  readonly id: string;
  readonly name: string;
  readonly dataPath: string;
  readonly databasePath: string;
  readonly ownerId: string | null;
  readonly active: boolean;
  readonly createdAt: number;
  readonly updatedAt: number;
  readonly lastAccessedAt?: number;
}

/**
 * Keeps the register of vaults and knows a vault's two places: its data folder, which belongs to the user and
 * can be moved, and its database, which belongs to the application and never moves.
 */
export class VaultService {
  readonly db: VaultDatabaseSQLite;
  readonly config: VaultServiceConfig;

  constructor(db: VaultDatabaseSQLite, config: VaultServiceConfig) {
    this.db = db;
    this.config = config;
  }

  /** Without a data folder of the user's choice, the vault gets one of the application's. */
  async createVault(userId: string, vaultName: string, dataPath?: string): Promise<VaultSummary> {
    const id = `vault-${randomUUID()}`;
    const path = dataPath || this.getDefaultDataPath(id);
    await mkdir(path, { recursive: true });
    return this.#register({ id, name: vaultName, path }, userId);
  }

  /** Registers a vault whose database is there but unknown, as after a reinstallation. */
  async claimVault(vaultId: string, name: string, userId: string): Promise<VaultSummary> {
    // It names a folder to create.
    if (!isValidVaultId(vaultId)) throw new InvalidPathError(`Invalid vault ID format: ${vaultId}`);
    const path = this.getDefaultDataPath(vaultId);
    await mkdir(path, { recursive: true });
    return this.#register({ id: vaultId, name, path }, userId);
  }

  /** Puts a vault back on the list with the folder that it had, which may be away: nothing happens there. */
  async returnVault(vault: VaultSummary, userId: string): Promise<VaultSummary> {
    return this.#register(vault, userId);
  }

  /** The newest first. */
  async getUserVaults(userId: string): Promise<VaultSummary[]> {
    return (await this.db.getUserVaults(userId)).map(toSummary);
  }

  async getVaultIds(): Promise<string[]> {
    return this.db.getVaultIds();
  }

  async getVault(vaultId: string): Promise<VaultSummary | null> {
    const vault = await this.db.getVault(vaultId);
    return vault && toSummary(vault);
  }

  async getVaultInfo(vaultId: string): Promise<VaultInfo> {
    const { id, name, path, userId, active, createdAt, updatedAt, lastAccessedAt } =
      await this.#require(vaultId);
    return {
      id,
      name,
      dataPath: path,
      databasePath: this.getVaultDatabasePath(id),
      ownerId: userId,
      active,
      createdAt,
      updatedAt,
      lastAccessedAt,
    };
  }

  /** Moves no file. */
  async updateVaultDataPath(vaultId: string, dataPath: string): Promise<void> {
    await this.db.updateVaultPath(vaultId, dataPath);
  }

  /** The older name of `updateVaultDataPath`. */
  async updateVaultPath(vaultId: string, dataPath: string): Promise<void> {
    await this.updateVaultDataPath(vaultId, dataPath);
  }

  async updateVaultName(vaultId: string, name: string): Promise<void> {
    await this.db.updateVaultName(vaultId, name);
  }

  /** Forgets the vault. Its data folder and its database stay. */
  async deleteVault(vaultId: string): Promise<void> {
    await this.db.deleteVault(vaultId);
  }

  async markVaultAccessed(vaultId: string): Promise<void> {
    await this.db.updateVaultLastAccessed(vaultId, Date.now());
  }

  async setActiveVault(vaultId: string, userId: string): Promise<void> {
    const vault = await this.db.getVault(vaultId);
    if (vault?.userId !== userId) throw new Error(`Vault not found or not owned by user: ${vaultId}`);
    await this.db.setActiveVault(vaultId, userId);
  }

  async getActiveVault(userId: string): Promise<VaultSummary | null> {
    const vault = await this.db.getActiveVault(userId);
    return vault && toSummary(vault);
  }

  async getVaultDataPath(vaultId: string): Promise<string> {
    return (await this.#require(vaultId)).path;
  }

  /** Also for a vault that is not registered. */
  getVaultDatabasePath(vaultId: string): string {
    return join(this.config.appDataPath, "config", "vaults", vaultId, `${vaultId}.db`);
  }

  /** The folder that the application gives a vault by itself: nobody else keeps anything there. */
  getDefaultDataPath(vaultId: string): string {
    return join(this.config.appDataPath, "vaults-data", vaultId);
  }

  async #register(vault: VaultSummary, userId: string): Promise<VaultSummary> {
    const now = Date.now();
    await this.db.createVault({ ...vault, userId, active: false, createdAt: now, updatedAt: now });
    return vault;
  }

  async #require(vaultId: string): Promise<VaultRecord> {
    const vault = await this.db.getVault(vaultId);
    if (!vault) throw new Error(`Vault not found: ${vaultId}`);
    return vault;
  }
}

function toSummary({ id, path, name }: VaultRecord): VaultSummary {
  return { id, path, name };
}
