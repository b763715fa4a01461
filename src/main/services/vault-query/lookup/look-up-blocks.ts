import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ActionInvocationContext } from "../../action-registry/action-definition.ts";
import { checkActionVaultAccess } from "../../action-registry/check-action-vault-access.ts";
import { enterVault, type VaultObstacle } from "../../block-navigation/enter-vault.ts";
import type { VaultActionParts } from "../../block-navigation/vault-action-parts.ts";
import { readingScopeOf } from "../../reading-scope/reading-scope.ts";
import type { ToldBlock } from "./find-told-blocks.ts";

interface BlockLookup {
  readonly actionId: string;
  readonly vaultId: string;
  readonly invocation: ActionInvocationContext;
  readonly parts: VaultActionParts;
  /** What the log says when the blocks can't be read, and what it tells of the question. */
  readonly failureMessage: string;
  readonly failureDetails?: Readonly<Record<string, number>>;
  readonly excerptLength?: number;
}

export type LookedUpBlocks =
  | { readonly blocks: readonly ToldBlock[] }
  | { readonly limitation: "vault-access-denied" | VaultObstacle["obstacle"] | "query-error" };

const logger = OTelLoggerFactory.getLogger("kestrune.features.action-registry.actions.vault.lookup");

/** Reads in the active user's name, but only what the caller may see. */
export async function lookUpBlocks(
  blockIds: readonly number[],
  { actionId, vaultId, invocation, parts, failureMessage, failureDetails, excerptLength }: BlockLookup,
): Promise<LookedUpBlocks> {
  if (!checkActionVaultAccess(vaultId, invocation).allowed) return { limitation: "vault-access-denied" };
  const vault = await enterVault(vaultId, parts);
  if ("obstacle" in vault) {
    const { obstacle, error } = vault;
    if (obstacle === "context-unavailable") logger.error(`No active user context for ${actionId}`, { error });
    else logger.error(`Failed to resolve vault DB for ${actionId}`, { vaultId, error });
    return { limitation: obstacle };
  }
  try {
    const reader = readingScopeOf(invocation, vaultId);
    return { blocks: await vault.read("toldBlocks", { blockIds, reader, excerptLength }) };
  } catch (error) {
    logger.error(failureMessage, { vaultId, ...failureDetails, error: messageOf(error) });
    return { limitation: "query-error" };
  }
}
