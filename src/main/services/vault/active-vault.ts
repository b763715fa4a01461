import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { requireVaultFolder } from "../../filesystem/guards/require-vault-folder.ts";
import type { VaultInfo, VaultService } from "../../filesystem/vaults/vault-service.ts";
import { messageOf } from "../../libs/message-of.ts";
import { requireUsableFolder } from "./require-usable-folder.ts";
import type { VaultActivation } from "./vault-channel-config.ts";
import type { VaultDatabases } from "./vault-databases.ts";

interface ActiveVaultParts {
  readonly vaults: VaultService;
  readonly databases: Pick<VaultDatabases, "ensureVaultMigrated">;
  readonly logger: NamedLogger;
  readonly publishVaultActivated: (vault: VaultInfo) => void;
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
  readonly #publishVaultActivated: (vault: VaultInfo) => void;
  readonly #isBeingDeleted: (vaultId: string) => boolean;
  #id: string | null = null;
  #lastChange: Promise<unknown> = Promise.resolve();

  constructor(parts: ActiveVaultParts) {
    this.#vaults = parts.vaults;
    this.#databases = parts.databases;
    this.#logger = parts.logger;
    this.#publishVaultActivated = parts.publishVaultActivated;
    this.#isBeingDeleted = parts.isBeingDeleted;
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
      this.#activateVaultInMemory(await this.#vaults.getVaultInfo(vault.id));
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
      this.#activateVaultInMemory(await this.#vaults.getVaultInfo(vault.id));
      return this.#id;
    });
  }

  /** The user's own choice. A refusal leaves the active vault as it is. */
  activate({
    id: vaultId,
    name: vaultName,
    ownerId,
    dataPath,
    databasePath,
  }: VaultInfo): Promise<VaultActivation> {
    return this.#inTurn(async () => {
      if (this.#isBeingDeleted(vaultId)) return refuse("not-found", `Vault not found: ${vaultId}`);
      if (!ownerId) return refuse("orphaned", `Cannot set orphaned vault as active: ${vaultId}`);
      try {
        await requireUsableFolder(dataPath);
        await requireVaultFolder({ id: vaultId, path: dataPath, databasePath });
      } catch {
        return refuse("unavailable", "Data directory is not accessible", { path: dataPath, vaultName });
      }
      try {
        await this.#databases.ensureVaultMigrated(vaultId);
      } catch (error) {
        return refuse("migration-failed", messageOf(error) || "Migration failed");
      }
      await this.#vaults.setActiveVault(vaultId, ownerId);
      this.#id = vaultId;
      await this.#vaults.markVaultAccessed(vaultId);
      const vault = await this.#vaults.getVaultInfo(vaultId);
      this.#publishVaultActivated(vault);
      return { success: true, vault };
    });
  }

  /** Activates a vault that was rebuilt from its files. */
  activateRebuilt(vaultId: string, userId: string): Promise<void> {
    return this.#inTurn(async () => {
      if (this.#isBeingDeleted(vaultId)) throw new Error(`Vault not found: ${vaultId}`);
      // First, so that a database that cannot be opened changes nothing.
      await this.#databases.ensureVaultMigrated(vaultId);
      await this.#vaults.setActiveVault(vaultId, userId);
      this.#activateVaultInMemory(await this.#vaults.getVaultInfo(vaultId));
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
        this.#activateVaultInMemory(await this.#vaults.getVaultInfo(successor.id));
      } catch (error) {
        const details = { vaultId: successor.id, error: messageOf(error) };
        this.#logger.error("Failed to migrate successor vault after delete", details);
      }
    });
  }

  /** Readies the database of a vault that was just registered. A user's first vault becomes the active one. */
  admit(vaultId: string, userId: string): Promise<void> {
    return this.#inTurn(async () => {
      await this.#settle(userId);
      await this.#databases.ensureVaultMigrated(vaultId);
    });
  }

  /** For who is about to delete a vault: waits for changes that still work with its database. */
  async whenSettled(): Promise<void> {
    await this.#lastChange;
  }

  /** Sees to it that the register names an active vault as long as the user has one, also after a crash. */
  settle(userId: string): Promise<void> {
    return this.#inTurn(() => this.#settle(userId));
  }

  async #settle(userId: string): Promise<void> {
    if (await this.#vaults.getActiveVault(userId)) return;
    const vault = await this.#findMostRecent(userId);
    if (vault) await this.#vaults.setActiveVault(vault.id, userId);
  }

  #activateVaultInMemory(vault: VaultInfo): void {
    this.#id = vault.id;
    this.#publishVaultActivated(vault);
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
