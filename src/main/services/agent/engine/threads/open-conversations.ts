/*
 * Puts together what is needed to list and read conversations over a given connection, without the
 * rest of the engine. Threads come from that connection, agents from the system database.
 */
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { createSystemDatabaseAPI } from "../../../../database/create-system-database-api.ts";
import { AgentStorage } from "../../agents/agent-storage.ts";
import { openEngineStores } from "../open-engine-stores.ts";
import { ThreadHistory } from "./thread-history.ts";
import { ThreadList } from "./thread-list.ts";
import { ThreadSummaries } from "./thread-summaries.ts";

/** For those who only read conversations: the engine takes longer to start. */
export function openConversations(connection: QueryConnection) {
  const stores = openEngineStores(connection);
  const storage = new AgentStorage(createSystemDatabaseAPI());
  // One instance serves both, so the list and the history describe a thread alike.
  const summaries = new ThreadSummaries({ ...stores, storage });
  return { list: new ThreadList({ ...stores, summaries }), history: new ThreadHistory(stores, summaries) };
}
