import type {
  ConversationCopy,
  RememberedFact,
  ReplacedConversations,
} from "../../../../../shared/agent/remembered.ts";
import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import { createSystemDatabaseAPI } from "../../../database/create-system-database-api.ts";
import type { AgentParts, AgentSubSystem } from "../agent-subsystem.ts";
import { AgentStorage } from "../agents/agent-storage.ts";
import type { FormerConversations } from "../forgetting/former-conversations.ts";

interface MemoryRequestParts extends AgentParts {
  readonly former: Pick<FormerConversations, "eraseLeftovers">;
}

const SHOWN_CONVERSATIONS = 20;

/** Lets the window show and change what agents remember. It has asked the user itself before it deletes anything. */
export function answerMemoryRequests(
  agents: Pick<AgentSubSystem, "onIpcEvent" | "engine" | "getJobStore">,
  { dbInfra, contextService, former }: MemoryRequestParts,
): void {
  const openFacts = async () => {
    const { DurableMemoryStore } = await import("./records/durable-memory-store.ts");
    return new DurableMemoryStore(await agents.engine.openMemory());
  };
  const openManager = async () => {
    const { MemoryManager } = await import("./memory-manager.ts");
    return new MemoryManager(await agents.engine.openMemory());
  };
  const listVaults = async () => (await contextService.getActiveUserContext()).environment.vaults;
  const { LIST_FACTS, FORGET_FACT, LIST_REPLACED_CONVERSATIONS } = AgentIpcChannel;
  const { RESTORE_CONVERSATIONS, DELETE_CONVERSATION_COPY } = AgentIpcChannel;

  agents.onIpcEvent(LIST_FACTS, async ({ vaultId }): Promise<RememberedFact[]> => {
    const records = await (await openFacts()).query({ vaultId });
    return records
      .map(({ id, category, content, createdAt }) => ({ id, category, content, createdAt }))
      .sort((one, other) => other.createdAt.localeCompare(one.createdAt));
  });
  agents.onIpcEvent(FORGET_FACT, async ({ recordId }) => {
    await (await openFacts()).remove(recordId);
    const { overwriteDeletedTexts } = await import(
      "../../../database/overwriting/overwrite-deleted-texts.ts"
    );
    await overwriteDeletedTexts(dbInfra.connectionManager);
  });
  agents.onIpcEvent(LIST_REPLACED_CONVERSATIONS, async ({ agentId }): Promise<ReplacedConversations> => {
    const vaults = await listVaults();
    const threads = await (await agents.engine.openThreads()).listAllOfAgent(agentId);
    const latest = threads.slice(-SHOWN_CONVERSATIONS).reverse();
    return {
      count: threads.length,
      latest: latest.map(({ id, title, vaultId }) => ({
        id,
        title,
        vaultName: vaults.find((vault) => vault.id === vaultId)?.name ?? null,
      })),
    };
  });
  const isAnsweringIn = async (threadIds: ReadonlySet<string | null>) => {
    const open = await (await agents.getJobStore()).listOpenChats();
    return open.some(({ status, threadId }) => status !== "paused" && threadIds.has(threadId));
  };
  agents.onIpcEvent(RESTORE_CONVERSATIONS, async ({ agentId, snapshotId }) => {
    const replaced = await (await agents.engine.openThreads()).listAllOfAgent(agentId);
    // The answer would come to a conversation without its question, or to none.
    if (await isAnsweringIn(new Set(replaced.map(({ id }) => id)))) {
      throw new Error("One of the conversations still waits for its answer. Let it come, or stop it.");
    }
    const manager = await openManager();
    manager.openAgentMemory(agentId);
    await manager.versioning.restoreSnapshot(agentId, snapshotId);
  });
  agents.onIpcEvent(AgentIpcChannel.LIST_COPIES_OF_DELETED_AGENTS, async (): Promise<ConversationCopy[]> => {
    const { versioning } = await openManager();
    const storage = new AgentStorage(createSystemDatabaseAPI());
    const copies: ConversationCopy[] = [];
    for (const agentId of versioning.listAgentIds()) {
      if (!(await storage.getAgent(agentId))) copies.push(...(await versioning.listSnapshots(agentId)));
    }
    return copies;
  });
  agents.onIpcEvent(DELETE_CONVERSATION_COPY, async ({ snapshotId }) => {
    await (await openManager()).versioning.deleteSnapshot(snapshotId);
    // What only this copy had kept is gone now.
    await former.eraseLeftovers();
  });
}
