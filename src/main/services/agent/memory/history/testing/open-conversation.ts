import type { QueryConnection } from "../../../../../database/connection/query-connection.ts";
import { applicationDatabase } from "../../../../../database/testing/application-database.ts";
import type { AgentMessage } from "../../messages/agent-message.ts";
import { MessageStore } from "../../messages/message-store.ts";
import { ThreadManager } from "../../threads/thread-manager.ts";
import { SummaryCheckpointStore } from "../checkpoints/summary-checkpoint-store.ts";

export interface TestConversation {
  readonly connection: QueryConnection;
  readonly threadId: string;
  readonly messages: MessageStore;
  readonly checkpoints: SummaryCheckpointStore;
  /** Goes on with messages of these lengths, in tokens: "Message 1", "Message 2" and so on, by turns of both sides. */
  say(...tokenCounts: readonly number[]): Promise<AgentMessage[]>;
}

export async function openConversation(agentId = "archivist"): Promise<TestConversation> {
  const { connection } = await applicationDatabase("memory");
  const thread = await new ThreadManager(connection).create({ agentId, vaultId: "vault-1" });
  const messages = new MessageStore(connection);
  let count = 0;
  return {
    connection,
    threadId: thread.id,
    messages,
    checkpoints: new SummaryCheckpointStore(connection),
    async say(...tokenCounts) {
      const said = tokenCounts.map((tokenCount): AgentMessage => {
        count += 1;
        return {
          id: `m${count}`,
          threadId: thread.id,
          role: count % 2 === 1 ? "user" : "assistant",
          content: `Message ${count}`,
          stepIndex: 0,
          tokenCount,
          createdAt: new Date(Date.UTC(2026, 0, 2) + count * 1000).toISOString(),
        };
      });
      await messages.append(thread.id, said);
      return said;
    },
  };
}
