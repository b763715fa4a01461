/*
 * Answers search, list and slice requests over the vaults of the active user. Each request is
 * parsed first, then the user is resolved, and only vault ids from that user's environment are
 * read. Search and the resource list page through the vaults with a shared walker and a cursor,
 * and projects are gathered in a plain loop. In these three a failing vault is logged and skipped,
 * while a slice concerns one vault and passes its failure on.
 */
import type { BoundedSlicePage } from "../../../../../shared/data-grid/document-page.ts";
import type { BridgeResourceList } from "../../../../../shared/mcp-bridge/bridge-resources.ts";
import { buildResourceUri } from "../../../../../shared/resource-uri.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import { openUserVault, type UserVault } from "../../../database/vault/open-user-vault.ts";
import { toVaultId } from "../../../database/vault-names.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { VaultActionParts } from "../../block-navigation/vault-action-parts.ts";
import { packagesFolderOf } from "../../context-packages/files/packages-folder-of.ts";
import { toReadingScope } from "../../reading-scope/reading-scope.ts";
import { escapeVaultTexts } from "../../vault-query/tool-results/escape-vault-texts.ts";
import type { BridgeProject, BridgeSearchAnswer, BridgeSearchHit } from "./bridge-answers.ts";
import {
  BridgeProjectListRequestSchema,
  BridgeResourceListRequestSchema,
  BridgeSearchRequestSchema,
  BridgeSliceRequestSchema,
} from "./bridge-requests.ts";
import { listProjects, listResources } from "./list-resources.ts";
import type { FoundBridgeText } from "./queries/search-bridge-texts.ts";
import { walkVaults } from "./walk-vaults.ts";

const TAG = "[MCPBridgeSubsystem]";

const logger = OTelLoggerFactory.getLogger("kestrune.mcp-bridge.vault");

/** What programs that speak the socket's own methods read of the active user's vaults, as far as it is open to the AI. */
export class BridgeVaultMethods {
  readonly #parts: VaultActionParts;

  constructor(parts: VaultActionParts) {
    this.#parts = parts;
  }

  /** AI clients refuse an answer to a ping that tells anything elsewhere. */
  async handlePing(): Promise<{ readonly _meta: { readonly timestamp: number } }> {
    return { _meta: { timestamp: Date.now() } };
  }

  async handleSearch(payload: unknown): Promise<BridgeSearchAnswer> {
    const { query, limit, cursor, projectId } = BridgeSearchRequestSchema.parse(payload);
    const user = await this.#parts.contextService.getActiveUserContext();
    // Without a user there is nothing to search, which is an empty answer and not an error. The
    // lists do the same; only the slice throws.
    if (!user) {
      logger.warn(`${TAG} No active user context for search`);
      return { results: [] };
    }
    // Vaults can report the same change to the query, and the set keeps it once for the whole
    // answer.
    const normalizations = new Set<string>();
    const { items: results, nextCursor } = await walkVaults<BridgeSearchHit>({
      vaultIds: vaultIdsOf(user),
      cursor,
      limit,
      // `room` is handed on as the limit of this one read and `offset` as its start within the
      // vault.
      read: (vaultId, room, offset) =>
        orNothing(`Search error in vault ${vaultId}`, async () => {
          const reader = toReadingScope(true, undefined, vaultId);
          const search = { query, projectId, limit: room, offset, reader };
          const answer = await this.#parts.threads.read(user, vaultId, "bridgeTexts", search);
          for (const change of answer.normalizations) normalizations.add(change);
          return { items: answer.found.map((text) => toHit(vaultId, text)), hasMore: answer.hasMore };
        }),
    });
    return {
      results,
      ...(nextCursor && { nextCursor }),
      ...(normalizations.size > 0 && { _normalizations: [...normalizations] }),
    };
  }

  async handleResourceList(payload: unknown): Promise<BridgeResourceList> {
    // A call without a payload is fine here and takes the defaults: all types, 50 entries. Search
    // has no such fallback, because it needs a query.
    const { type, limit, cursor } = BridgeResourceListRequestSchema.parse(payload ?? {});
    const user = await this.#parts.contextService.getActiveUserContext();
    if (!user) return { resources: [] };
    const { items: resources, nextCursor } = await walkVaults({
      vaultIds: vaultIdsOf(user),
      cursor,
      limit,
      read: (vaultId, room, offset) =>
        orNothing(`Error listing resources from vault ${vaultId}`, async () => {
          const vault = await this.#open(user, vaultId);
          const range = { type, limit: room, offset };
          // The package parts are handed over as a function, so they are read only if
          // `listResources` calls it.
          const items = await listResources(vault.connect(), vaultId, range, () =>
            this.#parts.threads.read(user, vaultId, "packagePartsForPrograms", {
              rootDir: packagesFolderOf(vault),
              vaultId,
            }),
          );
          // A full page counts as a sign of more. If 50 were asked for and exactly 50 came, this
          // says true even when the vault holds no others.
          return { items, hasMore: items.length === room };
        }),
    });
    return { resources, ...(nextCursor && { nextCursor }) };
  }

  async handleListProjects(payload: unknown): Promise<{ readonly projects: readonly BridgeProject[] }> {
    const { status, limit, vaultId: wanted } = BridgeProjectListRequestSchema.parse(payload ?? {});
    const user = await this.#parts.contextService.getActiveUserContext();
    if (!user) return { projects: [] };
    // Both ids go through `toVaultId`, so different spellings of one vault match. An unknown vault
    // leaves no ids and gives an empty list.
    const vaultIds = vaultIdsOf(user).filter((id) => !wanted || toVaultId(id) === toVaultId(wanted));
    const projects: BridgeProject[] = [];
    // One vault after the other, each with the full limit, because nobody knows beforehand how
    // much the others will give.
    for (const vaultId of vaultIds) {
      const found = await orNothing(`Error listing projects from vault ${vaultId}`, async () =>
        listProjects((await this.#open(user, vaultId)).connect(), vaultId, { status, limit }),
      );
      projects.push(...(found ?? []));
    }
    // Two vaults with 40 and 30 projects give 70, of which a limit of 50 keeps all of the first
    // vault and 10 of the second. Earlier vaults come first.
    return { projects: projects.slice(0, limit) };
  }

  async handleGetBoundedSlice(payload: unknown): Promise<BoundedSlicePage> {
    const { database, ...slice } = BridgeSliceRequestSchema.parse(payload);
    const user = await this.#parts.contextService.getActiveUserContext();
    // A slice has no empty form to fall back on here, so a missing user and a foreign vault are
    // both thrown.
    if (!user) throw new Error(`${TAG} No active user context`);
    const wanted = toVaultId(database);
    // Searches the user's own vaults and goes on with the id found there, not with the text from
    // the request. This is what keeps a program from naming a vault that isn't the user's.
    const vaultId = vaultIdsOf(user).find((id) => toVaultId(id) === wanted);
    if (!vaultId) throw new Error(`Access denied to vault: ${wanted}`);
    return this.#parts.threads.read(user, vaultId, "bridgeSlice", slice);
  }

  #open(user: ExecutionContext, vaultId: string): Promise<UserVault> {
    const { dbInfra } = this.#parts;
    // Always answers with the user that this request began with, so a change of the active user in
    // between can't open the vault for someone else.
    const contextService = { getActiveUserContext: async () => user };
    return openUserVault(vaultId, { contextService, dbInfra });
  }
}

function vaultIdsOf({ environment }: ExecutionContext): string[] {
  return environment.vaults.map(({ id }) => id);
}

/** A vault that can't be read doesn't keep the others from being read. */
async function orNothing<Answer>(failure: string, read: () => Promise<Answer>): Promise<Answer | undefined> {
  try {
    // The `await` is needed: without it a rejected read would leave this function before the catch
    // could log it.
    return await read();
  } catch (error) {
    logger.error(`${TAG} ${failure}`, { error: messageOf(error) });
    return undefined;
  }
}

/**
 * The block id goes into the address as it is, since escaping could change what it points to. The
 * remaining fields are escaped because they can quote the vault.
 */
function toHit(vaultId: string, { blockId, ...text }: FoundBridgeText): BridgeSearchHit {
  return { uri: buildResourceUri("block", blockId, "primary", vaultId), ...escapeVaultTexts(text) };
}
