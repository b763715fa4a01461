/*
 * Runs a query on a vault for a caller and turns a failure into a short limitation in place of an
 * exception. A question passes three gates in order: the caller's access to the vault, the state
 * of its database, and the query itself. The first that fails decides the reason, and what comes
 * after it doesn't run. A denial at the first gate is only returned, while failures at the other
 * two are also logged.
 */
import { existsSync } from "node:fs";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import { vaultDatabaseNames } from "../../database/vault-names.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { ActionInvocationContext } from "../action-registry/action-definition.ts";
import { checkActionVaultAccess } from "../action-registry/check-action-vault-access.ts";
import type { EnteredVault } from "../block-navigation/enter-vault.ts";
import type { VaultActionParts } from "../block-navigation/vault-action-parts.ts";
import { type ReadingScope, readingScopeOf } from "../reading-scope/reading-scope.ts";

export interface VaultQuestion {
  readonly actionId: string;
  readonly vaultId: string;
  readonly invocation: ActionInvocationContext;
  readonly parts: VaultActionParts;
  readonly logger: Pick<NamedLogger, "error">;
  /** What the log says when the query fails, and what it tells of the question. */
  readonly failureMessage: string;
  readonly failureDetails?: Readonly<Record<string, string>>;
}

export type VaultReply<Answer> =
  | { readonly answer: Answer }
  | { readonly limitation: "vault-access-denied" | "vault-db-error" | "query-error" };

/** Reads a vault in the name of the action's caller, who gets a reason where that can't be done. */
export async function askVault<Answer>(
  { actionId, vaultId, invocation, parts, logger, failureMessage, failureDetails }: VaultQuestion,
  ask: (vault: EnteredVault, reader: ReadingScope) => Promise<Answer>,
): Promise<VaultReply<Answer>> {
  if (!checkActionVaultAccess(vaultId, invocation).allowed) return { limitation: "vault-access-denied" };
  const { ctx } = invocation;
  try {
    checkDatabaseAccess(ctx, vaultId, parts);
  } catch (error) {
    logger.error(`Failed to resolve vault DB for ${actionId}`, { vaultId, error: messageOf(error) });
    return { limitation: "vault-db-error" };
  }
  try {
    const read: EnteredVault["read"] = (name, request) => parts.threads.read(ctx, vaultId, name, request);
    // The await has to stay inside the try. Without it the answer would be a pending promise, and
    // a failing query would no longer end as "query-error".
    return { answer: await ask({ read }, readingScopeOf(invocation, vaultId)) };
  } catch (error) {
    // The error comes last, so that no entry of failureDetails can replace it.
    logger.error(failureMessage, { vaultId, ...failureDetails, error: messageOf(error) });
    return { limitation: "query-error" };
  }
}

function checkDatabaseAccess(
  context: ExecutionContext,
  vaultId: string,
  { dbInfra }: Pick<VaultActionParts, "dbInfra">,
): void {
  const database = vaultDatabaseNames(vaultId).blocks;
  if (!dbInfra.permissionChecker.hasDatabaseAccess(context, database)) {
    throw new Error(`Access denied to database: ${database}`);
  }
  // The result isn't used, so only an exception from here can stop the question.
  dbInfra.quotaEnforcer.checkQuota(context);
  const path = dbInfra.connectionManager.getDatabasePath(database);
  if (!existsSync(path)) throw new Error("The vault's database can't be found");
}
