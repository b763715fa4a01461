import type { ExportSelector } from "../../../../shared/exports/export-selector.ts";
import type { DatabaseAPI } from "../../database/database-api.ts";
import { toVaultId } from "../../database/vault-names.ts";
import { writeWithoutStalling } from "../../database/write-without-stalling.ts";
import { markVanishedItems } from "../collections/resolution/mark-vanished-items.ts";
import type { ReadingScope } from "../reading-scope/reading-scope.ts";
import type { VaultQueryThreads } from "../vault-query/vault-query-threads.ts";
import type { TextLimits } from "./queries/read-selected-texts.ts";
import type { ResolvedSourceSet } from "./resolved-source-set.ts";

export interface SourceResolverParts {
  readonly threads: Pick<VaultQueryThreads, "read">;
  /** Of whoever picked the sources. */
  readonly dbApi: DatabaseAPI;
  /** Blocks outside of it are denied one by one. */
  readonly reader: ReadingScope;
}

export interface SelectionRequest {
  readonly vaultId: string;
  readonly selectors: readonly ExportSelector[];
  /** Without them no text is read. */
  readonly texts?: TextLimits;
}

/**
 * Turns what a person picked into one list of sources, so that a selection counts the same wherever it goes. Items of
 * collections that turn out to be gone are marked.
 */
export class SourceResolver {
  readonly #parts: SourceResolverParts;

  constructor(parts: SourceResolverParts) {
    this.#parts = parts;
  }

  async resolve({ vaultId, selectors, texts }: SelectionRequest): Promise<ResolvedSourceSet> {
    const { threads, dbApi, reader } = this.#parts;
    const request = { vaultId, selectors, reader, texts };
    const found = await threads.read(dbApi.context, vaultId, "selectedSources", request);
    const { incompleteCollections, ...sources } = found;
    const vault = {
      id: toVaultId(vaultId),
      write: <Result>(work: Parameters<typeof writeWithoutStalling<Result>>[1]) =>
        writeWithoutStalling(() => dbApi.vault(vaultId), work),
    };
    for (const collection of incompleteCollections) await markVanishedItems(vault, collection);
    return sources;
  }
}
