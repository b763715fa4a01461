import type { StreamChatRequest } from "../../../../../shared/agent/stream-chat.ts";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { refuseClosedVault } from "../../../database/vault/upgrade/closed-vaults.ts";
import { vaultDatabaseNames } from "../../../database/vault-names.ts";
import { messageOf } from "../../../libs/message-of.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.subsystem.agent-subsystem");

/** Who names no vault means the one that the user works in. */
export async function ensureVaultContext(request: StreamChatRequest): Promise<StreamChatRequest> {
  if (request.vaultId) return request;
  try {
    const vaultId = await findVaults().resolveActiveVaultId();
    if (vaultId) {
      logger.debug("Auto-resolved vaultId from active context", { vaultId });
      return { ...request, vaultId };
    }
    logger.debug("No vault context available (no active vault)");
  } catch (error) {
    const message = "VaultSubSystem not available for vault auto-resolution";
    logger.warn(message, { error: messageOf(error) });
  }
  return request;
}

/** Whoever asked about a vault that stays closed would only hear that there is nothing in it. */
export function refuseChatInClosedVault({ vaultId }: Pick<StreamChatRequest, "vaultId">): void {
  const connections = findService(ServiceTokens.DatabaseInfra)?.connectionManager;
  if (vaultId && connections)
    refuseClosedVault(connections.locateDatabase(vaultDatabaseNames(vaultId).blocks));
}

/** The vault that the user works in. Never fails. */
export async function getActiveVaultId(): Promise<string | undefined> {
  try {
    return (await findVaults().resolveActiveVaultId()) ?? undefined;
  } catch {
    return undefined;
  }
}

function findVaults() {
  const vaults = findService(ServiceTokens.VaultSubsystem);
  if (!vaults) throw new Error("There are no vaults");
  return vaults;
}
