import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import type { ConversationMemory } from "../conversations/conversation-memory.ts";
import { copyInThread } from "./copy-in-thread.ts";
import type { ExportedMemory } from "./export-memory.ts";
import type { ImportedMemory, MemoryImportOptions } from "./import-memory.ts";

/** Writes what an agent remembers of its conversations into a file, and takes it back from there. */
export class MemoryExporter {
  readonly #connection: QueryConnection;
  readonly #conversations: ConversationMemory;

  constructor(connection: QueryConnection, conversations: ConversationMemory) {
    this.#connection = connection;
    this.#conversations = conversations;
  }

  async exportAgentMemory(agentId: string, path: string): Promise<ExportedMemory> {
    return copyInThread(this.#connection, this.#conversations.require(agentId), { kind: "export", path });
  }

  /** Takes all conversations or none. Those of a vault that is not among these are shown in each. */
  async importAgentMemory(
    agentId: string,
    path: string,
    vaultIds: readonly string[],
    options?: MemoryImportOptions,
  ): Promise<ImportedMemory> {
    const memory = this.#conversations.require(agentId);
    return copyInThread(this.#connection, memory, { kind: "import", path, vaultIds, options });
  }
}
