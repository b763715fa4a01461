import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { DatastoreScope } from "../../database/context/datastore-scope.ts";
import { vaultDatabaseName } from "../../database/vault-names.ts";
import type { ActionInvocationContext } from "../action-registry/action-definition.ts";
import { actsForAnAgent } from "../action-registry/gates/acts-for-an-agent.ts";

/**
 * How much of a vault a caller may know of. Whatever reads a vault for somebody asks `readingScopeOf` once and hands this
 * on, also to other threads: queries add `isVisible`, chosen blocks go through `findHiddenBlocks` or `fetchVisibleBlocks`,
 * and datastores through `findHiddenDatastores`, or `mayKnowDatastore` where only their name is known. What a question names
 * by its id may not be there: `findMissingThings` tells.
 */
export interface ReadingScope {
  /** The only datastores that are there for the caller; all where there is no list. */
  readonly datastoreIds?: readonly number[];
  /** Saved searches of the caller's project, whose finds may be read wherever they are. */
  readonly searchRuleIds?: readonly number[];
  /** Leaves out what the user keeps away from the AI. */
  readonly isForAi: boolean;
  /** Where the user's own mails come from, for whoever calls their sender the "User". */
  readonly ownAddress?: string;
  /** The user reads it, who is "You" then. */
  readonly isUser?: boolean;
}

/** What the user's own window sees. */
export const READS_EVERYTHING: ReadingScope = { isForAi: false };

/** What is open to the AI, whoever asks. */
export const READS_FOR_AI: ReadingScope = { isForAi: true };

export function readsAll({ datastoreIds, isForAi }: ReadingScope): boolean {
  return !datastoreIds && !isForAi;
}

export function coversDatastore({ datastoreIds }: ReadingScope, id: number): boolean {
  return !datastoreIds || datastoreIds.includes(id);
}

/** What the caller of an action may read. */
export function readingScopeOf(
  { ctx, surface }: Pick<ActionInvocationContext, "ctx" | "surface">,
  vaultId: string,
): ReadingScope {
  return toReadingScope(actsForAnAgent(ctx.type, surface), ctx.capabilities.data.datastoreScope, vaultId);
}

/** For runs of which no more is known than the datastores that they are limited to. */
export function toReadingScope(
  isForAi: boolean,
  scope: DatastoreScope | undefined,
  vaultId: string,
): ReadingScope {
  const ownAddress = findService(ServiceTokens.UserService)?.getOwnAddress();
  const reader = { isForAi, ...(ownAddress && { ownAddress }) };
  if (!scope) return reader;
  // Datastores of different vaults have the same ids.
  const isOfVault = vaultDatabaseName(scope.vaultId) === vaultDatabaseName(vaultId);
  if (!isOfVault) return { ...reader, datastoreIds: [] };
  // What is no row's id names no datastore.
  const datastoreIds = scope.datastoreIds.map(Number).filter(Number.isInteger);
  const searchRuleIds = scope.searchRuleIds?.map(Number) ?? [];
  return { ...reader, datastoreIds, ...(searchRuleIds.length > 0 && { searchRuleIds }) };
}
