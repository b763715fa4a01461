import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { MemoryStores } from "./conversations/agent-memory.ts";
import { MessageStore } from "./messages/message-store.ts";
import { MessagePartsStore } from "./parts/message-parts-store.ts";
import { ThreadManager } from "./threads/thread-manager.ts";

export function openMemoryStores(connection: QueryConnection): MemoryStores {
  return {
    threadManager: new ThreadManager(connection),
    messageStore: new MessageStore(connection),
    messagePartsStore: new MessagePartsStore(connection),
  };
}
