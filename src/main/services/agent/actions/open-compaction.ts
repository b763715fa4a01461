import { createSystemDatabaseAPI } from "../../../database/create-system-database-api.ts";
import { ContextCompaction } from "../memory/history/compaction/context-compaction.ts";
import { openExpenses } from "../usage/open-expenses.ts";
import type { SubsystemActionParts } from "./list-subsystem-actions.ts";

/** Sums up conversations that have become long. */
export async function openCompaction({
  host,
  getRegistry,
}: Pick<SubsystemActionParts, "host" | "getRegistry">): Promise<ContextCompaction> {
  return new ContextCompaction({
    connection: await host.openMemory(),
    registry: await getRegistry(),
    expenses: openExpenses(createSystemDatabaseAPI()),
    waitForThreadSettlement: (threadId) => host.waitForThreadChatSettlement(threadId),
  });
}
