import { z } from "zod";
import type { AssistantHost } from "./assistant-host.ts";

const DeletionSchema = z.object({ vaultId: z.string().min(1), areRecordsDeleted: z.boolean() });

/** What was said about the records of a vault is deleted with them. One that only left the list may come back. */
export async function forgetDeletedVault(deletion: unknown, host: AssistantHost): Promise<void> {
  const { vaultId, areRecordsDeleted } = DeletionSchema.parse(deletion);
  if (!areRecordsDeleted) return;
  const threads = await (await host.openThreads()).list(vaultId);
  if (threads.length > 0) await (await host.open()).engine.deleteThreads(threads.map(({ id }) => id));
  const { MemoryManager } = await import("../memory/memory-manager.ts");
  await new MemoryManager(await host.openMemory()).versioning.forgetVault(vaultId);
  const { DurableMemoryStore } = await import("../memory/records/durable-memory-store.ts");
  const facts = new DurableMemoryStore(await host.openMemory());
  for (const { id } of await facts.query({ vaultId })) await facts.remove(id);
}
