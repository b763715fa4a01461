import { constants } from "node:fs";
import { access } from "node:fs/promises";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import type { VaultInfo, VaultService } from "../../filesystem/vaults/vault-service.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { VaultActivation } from "./vault-channel-config.ts";
import type { VaultDatabases } from "./vault-databases.ts";

interface ActiveVaultParts {
  readonly vaults: VaultService;
  readonly databases: Pick<VaultDatabases, "ensureVaultMigrated">;
  readonly logger: NamedLogger;
  readonly announce: (vault: VaultInfo) => void;
  readonly isBeingDeleted: (vaultId: string) => boolean;
}

/**
 * The one vault that all windows, terminals and clients work with. The register of vaults remembers it for the next
 * start. Changes happen one after the other, so that both always name the same vault in the end.
 */
export class ActiveVault {
  readonly #vaults: VaultService;
  readonly #databases: Pick<VaultDatabases, "ensureVaultMigrated">;
  readonly #logger: NamedLogger;
  readonly #announce: (vault: VaultInfo) => void;
  readonly #isBeingDeleted: (vaultId: string) => boolean;
  #id: string | null = null;
  #lastChange: Promise<unknown> = Promise.resolve();

  constructor({ vaults, databases, logger, announce, isBeingDeleted }: ActiveVaultParts) {
    this.#vaults = vaults;
    this.#databases = databases;
    this.#logger = logger;
    this.#announce = announce;
    this.#isBeingDeleted = isBeingDeleted;
  }

  get id(): string | null {
    return this.#id;
  }

  /** Activates the user's vault for the window if none is active yet. */
  async load(userId: string): Promise<void> {
    if (this.#id !== null) return;
    await this.#inTurn(async () => {
      if (this.#id !== null) return;
      const stored = await this.#findStored(userId);
      // The window shows the user's vault even if its database cannot be opened.
      if (stored) this.#id = stored.id;
      const vault = stored ?? (await this.#findMostRecent(userId));
      if (!vault) return;
      await this.#databases.ensureVaultMigrated(vault.id);
      if (!stored) await this.#vaults.setActiveVault(vault.id, userId);
      this.#activateInMemory(await this.#vaults.getVaultInfo(vault.id));
    });
  }

  /** As `load`, for those who need a vault that works. Gives null when there is none. */
  async resolve(userId: string): Promise<string | null> {
    if (this.#id !== null) return this.#id;
    return this.#inTurn(async () => {
      if (this.#id !== null) return this.#id;
      const stored = await this.#findStored(userId);
      const vault = stored ?? (await this.#findMostRecent(userId));
      if (!vault) return null;
      if (!stored) await this.#vaults.setActiveVault(vault.id, userId);
      await this.#databases.ensureVaultMigrated(vault.id);
      this.#activateInMemory(await this.#vaults.getVaultInfo(vault.id));
      return this.#id;
    });
  }

  /** The user's own choice. A refusal leaves the active vault as it is. */
  activate({ id: vaultId, name: vaultName, ownerId, dataPath }: VaultInfo): Promise<VaultActivation> {
    return this.#inTurn(async () => {
      const notFound = refuse("not-found", `Vault not found: ${vaultId}`);
      if (this.#isBeingDeleted(vaultId)) return notFound;
      if (!ownerId) return refuse("orphaned", `Cannot set orphaned vault as active: ${vaultId}`);
      try {
        await access(dataPath, constants.R_OK | constants.W_OK);
      } catch {
        return refuse("unavailable", "Data directory is not accessible", { path: dataPath, vaultName });
      }
      try {
        await this.#databases.ensureVaultMigrated(vaultId);
      } catch (error) {
        return refuse("migration-failed", messageOf(error) || "Migration failed");
      }
      if (this.#isBeingDeleted(vaultId)) return notFound;
      await this.#vaults.setActiveVault(vaultId, ownerId);
      this.#id = vaultId;
      await this.#vaults.markVaultAccessed(vaultId);
      const vault = await this.#vaults.getVaultInfo(vaultId);
      this.#announce(vault);
      return { success: true, vault };
    });
  }

  /** Activates a vault that was rebuilt from its files. */
  activateRebuilt(vaultId: string, userId: string): Promise<void> {
    return this.#inTurn(async () => {
      await this.#vaults.setActiveVault(vaultId, userId);
      await this.#databases.ensureVaultMigrated(vaultId);
      this.#activateInMemory(await this.#vaults.getVaultInfo(vaultId));
    });
  }

  /** Activates another vault of the user in place of the active one, which was deleted. */
  replace(userId: string | undefined): Promise<void> {
    return this.#inTurn(async () => {
      const successor = userId && (await this.#findMostRecent(userId));
      this.#id = null;
      if (!successor) return;
      await this.#vaults.setActiveVault(successor.id, userId);
      this.#id = successor.id;
      try {
        await this.#databases.ensureVaultMigrated(successor.id);
        this.#activateInMemory(await this.#vaults.getVaultInfo(successor.id));
      } catch (error) {
        const details = { vaultId: successor.id, error: messageOf(error) };
        this.#logger.error("Failed to migrate successor vault after delete", details);
      }
    });
  }

  /**
   * Sees to it that the register names an active vault as long as the user has one: a first vault becomes it, and
   * what a crash has left undone is made up for.
   */
  settle(userId: string): Promise<void> {
    return this.#inTurn(async () => {
      if (await this.#vaults.getActiveVault(userId)) return;
      const vault = await this.#findMostRecent(userId);
      if (vault) await this.#vaults.setActiveVault(vault.id, userId);
    });
  }

  #activateInMemory(vault: VaultInfo): void {
    this.#id = vault.id;
    this.#announce(vault);
  }

  async #findStored(userId: string) {
    const vault = await this.#vaults.getActiveVault(userId);
    return vault && !this.#isBeingDeleted(vault.id) ? vault : undefined;
  }

  async #findMostRecent(userId: string): Promise<VaultInfo | undefined> {
    const vaults = (await this.#vaults.getUserVaults(userId)).filter(({ id }) => !this.#isBeingDeleted(id));
    return pickMostRecentVault(await Promise.all(vaults.map(({ id }) => this.#vaults.getVaultInfo(id))));
  }

  #inTurn<Result>(change: () => Promise<Result>): Promise<Result> {
    const result = this.#lastChange.then(change);
    this.#lastChange = result.catch(() => {});
    return result;
  }
}

/** The vault that was used last. Of several, the first in the list. */
export function pickMostRecentVault(vaults: readonly VaultInfo[]): VaultInfo | undefined {
  const lastUseOf = ({ lastAccessedAt, updatedAt }: VaultInfo) => lastAccessedAt ?? updatedAt ?? 0;
  return vaults.toSorted((one, other) => lastUseOf(other) - lastUseOf(one))[0];
}

function refuse(
  error: NonNullable<VaultActivation["error"]>,
  message: string,
  place?: { readonly path: string; readonly vaultName: string },
): VaultActivation {
  return { success: false, error, details: { message, ...place } };
}
