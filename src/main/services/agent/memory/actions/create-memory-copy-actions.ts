import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import { getCommonUserPath } from "../../../../core/platform/common-user-path.ts";
import { getPlatformShell } from "../../../../core/platform/platform-shell.ts";
import type {
  ActionDefinition,
  ActionInvocationContext,
} from "../../../action-registry/action-definition.ts";
import { defineAction } from "../../../action-registry/define-action.ts";
import { DEFAULT_AGENT_ID } from "../../agents/agent-configuration.ts";
import type { MemoryManager } from "../memory-manager.ts";

const OfAgentSchema = z.object({ agentId: z.string().min(1).default(DEFAULT_AGENT_ID) });
const SnapshotSchema = z.object({
  id: z.string(),
  agentId: z.string(),
  name: z.string(),
  createdAt: z.number(),
  threadCount: z.number(),
  messageCount: z.number(),
  sizeBytes: z.number(),
});

const EXPORT_FILE = { name: "Memory of an assistant", extensions: ["json"] };

/** Only the user does this: it concerns the conversations of all vaults. */
const FOR_THE_USER = { domain: "memory", surfaces: ["in-app"], agentExposable: false } as const;

/**
 * Has the user keep, export and bring back what an agent remembers of its conversations. With a kept state, conversations
 * can go that were nowhere else: `forgetLost` looks for them.
 */
export function createMemoryCopyActions(
  openMemory: () => Promise<MemoryManager>,
  forgetLost: () => Promise<void>,
): ActionDefinition[] {
  const openFor = async (agentId: string) => {
    const manager = await openMemory();
    manager.openAgentMemory(agentId);
    return manager;
  };

  return [
    defineAction({
      ...FOR_THE_USER,
      id: "memory.snapshot.create",
      name: "Keep the State of Conversations",
      description: "Keep all conversations with an assistant as they are now, to go back to them later",
      inputSchema: OfAgentSchema.extend({ name: z.string().trim().min(1) }),
      outputSchema: SnapshotSchema,
      sideEffectClass: "write",
      longRunning: true,
      execute: async ({ agentId, name }) => (await openFor(agentId)).versioning.createSnapshot(agentId, name),
    }),
    defineAction({
      ...FOR_THE_USER,
      id: "memory.snapshot.list",
      name: "List Kept States of Conversations",
      description:
        "List the states to which the conversations with an assistant can go back, the newest first",
      inputSchema: OfAgentSchema,
      outputSchema: z.object({ snapshots: z.array(SnapshotSchema) }),
      sideEffectClass: "read",
      idempotent: true,
      execute: async ({ agentId }) => ({
        snapshots: await (await openMemory()).versioning.listSnapshots(agentId),
      }),
    }),
    defineAction({
      ...FOR_THE_USER,
      id: "memory.snapshot.restore",
      name: "Go Back to a Kept State",
      description: "Replace all conversations with an assistant by those of an earlier state",
      inputSchema: OfAgentSchema.extend({ snapshotId: z.string() }),
      outputSchema: z.object({}),
      sideEffectClass: "destructive",
      longRunning: true,
      execute: async ({ agentId, snapshotId }) => {
        await (await openFor(agentId)).versioning.restoreSnapshot(agentId, snapshotId);
        return {};
      },
      buildApprovalPayload: () => ({
        action: "Go back to earlier conversations",
        summary: "All conversations with this assistant are replaced. Their present state is kept as well.",
      }),
    }),
    defineAction({
      ...FOR_THE_USER,
      id: "memory.snapshot.delete",
      name: "Delete a Kept State",
      description: "Delete a kept state of conversations. The conversations themselves stay",
      inputSchema: z.object({ snapshotId: z.string() }),
      outputSchema: z.object({}),
      sideEffectClass: "destructive",
      execute: async ({ snapshotId }) => {
        await (await openMemory()).versioning.deleteSnapshot(snapshotId);
        void forgetLost();
        return {};
      },
      buildApprovalPayload: () => ({ action: "Delete a kept state of conversations" }),
    }),
    defineAction({
      ...FOR_THE_USER,
      id: "memory.export",
      name: "Export Conversations",
      description: "Write all conversations with an assistant into a file that the user chooses",
      inputSchema: OfAgentSchema,
      outputSchema: z.object({ threadCount: z.number(), messageCount: z.number() }).nullable(),
      sideEffectClass: "write",
      longRunning: true,
      execute: async ({ agentId }) => {
        const { filePath } = await getPlatformShell().dialogs.save({
          title: "Export conversations",
          defaultPath: "conversations.json",
          filters: [EXPORT_FILE],
        });
        return filePath ? (await openFor(agentId)).exporter.exportAgentMemory(agentId, filePath) : null;
      },
    }),
    defineAction({
      ...FOR_THE_USER,
      id: "memory.import",
      name: "Import Conversations",
      description: "Add the conversations of a file that was exported earlier to those with an assistant",
      inputSchema: OfAgentSchema,
      outputSchema: z
        .object({
          success: z.boolean(),
          threadsImported: z.number(),
          errors: z.array(z.string()).readonly().optional(),
        })
        .nullable(),
      sideEffectClass: "write",
      longRunning: true,
      execute: async ({ agentId }, { ctx }) => {
        const { filePaths } = await getPlatformShell().dialogs.open({
          title: "Import conversations",
          filters: [EXPORT_FILE],
          properties: ["openFile"],
        });
        const [path] = filePaths;
        if (!path) return null;
        const { exporter } = await openFor(agentId);
        return exporter.importAgentMemory(agentId, path, await listVaultIds(ctx));
      },
    }),
  ];
}

/** Also those that were only taken off the list. */
async function listVaultIds({ environment }: ActionInvocationContext["ctx"]): Promise<string[]> {
  const folders = await readdir(join(getCommonUserPath("config"), "vaults")).catch(() => []);
  return [...environment.vaults.map(({ id }) => id), ...folders];
}
