import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { ExecutionContextService } from "../../../database/context/execution-context-service.ts";
import type { DatabaseInfrastructure } from "../../../database/database-infrastructure.ts";
import { openUserVault } from "../../../database/vault/open-user-vault.ts";
import { toVaultId } from "../../../database/vault-names.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { VaultReaders } from "../../data-grid/reader/vault-readers.ts";
import { READS_EVERYTHING } from "../../reading-scope/reading-scope.ts";
import { titleOf } from "../../vault-query/shorten-content.ts";
import type { TerminalSearch } from "../bot/terminal-services.ts";

export interface TerminalSearchParts {
  readonly contextService: Pick<ExecutionContextService, "getActiveUserContext">;
  readonly dbInfra: DatabaseInfrastructure;
  readonly readers: Pick<VaultReaders, "read">;
  readonly logger: NamedLogger;
}

export interface TerminalSearchResult {
  /** That of the entry. */
  readonly title: string;
  readonly snippet: string;
  /** The vault's id and the block's, with a colon between them. */
  readonly blockId: string;
  readonly matchedColumns: readonly string[];
  readonly propertyMatches: readonly unknown[];
}

export interface TerminalBlock {
  readonly title: string;
  readonly content: string;
  readonly vaultId: string;
}

const SNIPPET_TOKENS = 32;
/** About ten messages: nobody reads on in a chat. */
const LONGEST_CONTENT = 40_000;

/** Searches the vault that the user has open, in the user's name. */
export class TerminalSearchService implements TerminalSearch {
  readonly #parts: TerminalSearchParts;

  constructor(parts: TerminalSearchParts) {
    this.#parts = parts;
  }

  async search(query: string, limit: number): Promise<readonly TerminalSearchResult[]> {
    const { logger, readers } = this.#parts;
    const active = await this.resolveActiveVault();
    if (!active) return [];
    try {
      const { databasePath } = await openUserVault(active.id, this.#parts);
      const request = { query, limit, offset: 0, snippetTokens: SNIPPET_TOKENS };
      const { found, normalizations } = await readers.read(databasePath, "vaultTexts", {
        ...request,
        reader: READS_EVERYTHING,
      });
      if (normalizations.length > 0) logger.info("terminal FTS query normalized", { normalizations });
      return found.map(({ place, snippet, blockId, matchedColumns, propertyMatches }) => ({
        title: titleOf(place.title),
        snippet,
        matchedColumns,
        propertyMatches,
        blockId: `${active.id}:${blockId}`,
      }));
    } catch (error) {
      logger.error("Search failed", { error: messageOf(error) });
      throw error;
    }
  }

  /** Shows the entry to which the block belongs, from the block on. */
  async getBlock(blockId: string): Promise<TerminalBlock | null> {
    const id = this.parseBlockId(blockId);
    if (!id) return null;
    try {
      const { databasePath } = await openUserVault(id.vaultId, this.#parts);
      const entry = await this.#parts.readers.read(databasePath, "entryFromFind", {
        blockId: id.numericId,
        mostCharacters: LONGEST_CONTENT,
      });
      return entry && { ...entry, vaultId: id.vaultId };
    } catch (error) {
      this.#parts.logger.error("getBlock failed", { error: messageOf(error) });
      return null;
    }
  }

  async resolveActiveVault(): Promise<{ readonly id: string } | null> {
    try {
      const { environment, vaults } = await this.#parts.contextService.getActiveUserContext();
      const activeId = environment.activeVaultId && toVaultId(environment.activeVaultId);
      const active = vaults.find(({ id }) => toVaultId(id) === activeId) ?? vaults[0];
      return active ? { id: toVaultId(active.id) } : null;
    } catch (error) {
      this.#parts.logger.error("Failed to resolve active vault", { error: messageOf(error) });
      throw error;
    }
  }

  parseBlockId(blockId: string): { readonly vaultId: string; readonly numericId: number } | null {
    const at = blockId.lastIndexOf(":");
    const vaultId = blockId.slice(0, Math.max(at, 0));
    const numericId = Number.parseInt(blockId.slice(at + 1), 10);
    return vaultId === "" || Number.isNaN(numericId) ? null : { vaultId, numericId };
  }
}
