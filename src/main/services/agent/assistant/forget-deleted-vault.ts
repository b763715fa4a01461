import { existsSync } from "node:fs";
import { z } from "zod";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { createSystemDatabaseAPI } from "../../../database/create-system-database-api.ts";
import { toVaultId } from "../../../database/vault-names.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { AgentStorage } from "../agents/agent-storage.ts";
import type { ApprovalService } from "../approvals/approval-service.ts";
import type { AgentWorkspaces } from "../workspace/agent-workspaces.ts";
import type { AssistantHost } from "./assistant-host.ts";

interface ForgettingParts {
  readonly host: AssistantHost;
  readonly refreshAgent: (agentId: string) => Promise<void>;
  readonly workspaces: Pick<AgentWorkspaces, "deleteFilesOfVault">;
  readonly approvals: Pick<ApprovalService, "listVaults" | "forgetVault">;
}

const DeletionSchema = z.object({ vaultId: z.string().min(1), areRecordsDeleted: z.boolean() });

const logger = OTelLoggerFactory.getLogger("kestrune.subsystem.agent-subsystem");

/** One that only left the list may come back. */
export async function forgetDeletedVault(deletion: unknown, parts: ForgettingParts): Promise<void> {
  const { vaultId, areRecordsDeleted } = DeletionSchema.parse(deletion);
  if (areRecordsDeleted) await forgetVault(vaultId, parts);
}

/** For vaults in whose deletion the application ended. Never fails: what stays goes the next time. */
export async function forgetFormerVaults(parts: ForgettingParts): Promise<void> {
  try {
    const vaults = findService(ServiceTokens.VaultSubsystem);
    await vaults?.forgetDeletedVaults((vaultId) => forgetVault(vaultId, parts));
    // Earlier versions have left what programs outside had asked.
    for (const vaultId of await parts.approvals.listVaults()) {
      if (await isGone(vaultId)) await parts.approvals.forgetVault(vaultId);
    }
  } catch (error) {
    logger.warn("Something may be left of what was said about a deleted vault", { error: messageOf(error) });
  }
}

/** One that was only taken off the list still has its database. */
async function isGone(vaultId: string): Promise<boolean> {
  const vaults = findService(ServiceTokens.FileSystemInfra)?.vaultService;
  const id = toVaultId(vaultId);
  return vaults !== undefined && !(await vaults.getVault(id)) && !existsSync(vaults.getVaultDatabasePath(id));
}

/** What was said about a vault's records, and searched for in them, goes with them, and so do the agents that worked for it alone, with their files. */
async function forgetVault(
  vaultId: string,
  { host, refreshAgent, workspaces, approvals }: ForgettingParts,
): Promise<void> {
  const threads = await (await host.openThreads()).list(vaultId);
  if (threads.length > 0) await (await host.open()).engine.deleteThreads(threads.map(({ id }) => id));
  const { MemoryManager } = await import("../memory/memory-manager.ts");
  await new MemoryManager(await host.openMemory()).versioning.forgetVault(vaultId);
  const { DurableMemoryStore } = await import("../memory/records/durable-memory-store.ts");
  const facts = new DurableMemoryStore(await host.openMemory());
  for (const { id } of await facts.query({ vaultId })) await facts.remove(id);
  const agents = new AgentStorage(createSystemDatabaseAPI());
  // The rows of some older projects tell their vault in the id alone.
  const ofVault = [
    ...(await agents.listAgents({ vaultId })),
    ...(await agents.listProjectAgentsForVault(vaultId)),
  ];
  for (const id of new Set(ofVault.map((agent) => agent.id))) {
    await agents.deleteAgent(id);
    await refreshAgent(id);
  }
  await workspaces.deleteFilesOfVault(vaultId);
  findService(ServiceTokens.SessionService)?.getStorage().forgetSearches({ vaultId });
  await approvals.forgetVault(vaultId);
}
