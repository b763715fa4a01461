import { z } from "zod";
import { TurnPartSchema } from "../../../../../../shared/agent/turn-parts.ts";
import { AgentMessageSchema } from "../messages/agent-message.ts";

export const MEMORY_EXPORT_VERSION = "1.1.0";

const EpochMs = z.number();

/** A conversation with all that was said in it. */
export const AgentMemoryExportThreadSchema = z.object({
  id: z.string().min(1),
  title: z.string(),
  messages: z.array(AgentMessageSchema.omit({ threadId: true })),
  metadata: z.record(z.string(), z.unknown()),
  createdAt: EpochMs,
  updatedAt: EpochMs,
  /** Unknown for exports of earlier versions, as are the status and the parts of the turns. */
  vaultId: z.string().default(""),
  status: z.enum(["active", "archived"]).default("active"),
  parts: z.array(TurnPartSchema).default([]),
  workingMemory: z.unknown().optional(),
});
export type AgentMemoryExportThread = z.output<typeof AgentMemoryExportThreadSchema>;

export const AgentMemoryExportSchema = z.object({
  version: z.string(),
  exportedAt: EpochMs,
  sourceAgentId: z.string(),
  /** Each is looked at by itself, so that an import can tell which one is at fault. */
  threads: z.array(z.looseObject({ id: z.string(), title: z.string().optional() })),
  /** Of the first conversation. Earlier exports have it nowhere else. */
  workingMemory: z.unknown().optional(),
  metadata: z.object({ threadCount: z.number(), messageCount: z.number() }),
});
export type AgentMemoryExport = z.output<typeof AgentMemoryExportSchema>;
