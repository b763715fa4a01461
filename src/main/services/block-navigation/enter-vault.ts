import type { ExecutionContext } from "../../database/context/execution-context.ts";
import { openUserVault } from "../../database/vault/open-user-vault.ts";
import { messageOf } from "../../libs/message-of.ts";
import type {
  VaultQueryAnswer,
  VaultQueryName,
  VaultQueryRequest,
} from "../data-grid/reader/vault-queries.ts";
import type { VaultActionParts } from "./vault-action-parts.ts";

export interface EnteredVault {
  /** Asks the vault's thread. */
  read<Name extends VaultQueryName>(
    name: Name,
    request: VaultQueryRequest<Name>,
  ): Promise<VaultQueryAnswer<Name>>;
}

/** Why a vault can't be read: there is nobody to read it for, or it isn't there for the user. */
export interface VaultObstacle {
  readonly obstacle: "context-unavailable" | "vault-db-error";
  readonly error: string;
}

/** Lets an action read a vault in the active user's name. Whether its caller may is to be checked before. */
export async function enterVault(
  vaultId: string,
  { dbInfra, contextService, threads }: VaultActionParts,
): Promise<EnteredVault | VaultObstacle> {
  let user: ExecutionContext;
  try {
    user = await findUser(contextService, vaultId);
  } catch (error) {
    return { obstacle: "context-unavailable", error: messageOf(error) };
  }
  try {
    const doors = { dbInfra, contextService: { getActiveUserContext: async () => user } };
    const { id } = await openUserVault(vaultId, doors);
    return { read: (name, request) => threads.read(user, id, name, request) };
  } catch (error) {
    return { obstacle: "vault-db-error", error: messageOf(error) };
  }
}

async function findUser(
  contextService: VaultActionParts["contextService"],
  vaultId: string,
): Promise<ExecutionContext> {
  const user = await contextService.getActiveUserContext(vaultId);
  if (!user) throw new Error("There is no active user");
  return user;
}
