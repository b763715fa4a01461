import { z } from "zod";
import { MessageIRSchema } from "./message-ir.ts";
import { TurnPartSchema } from "./turn-parts.ts";

/** A conversation as the window lists it. Times are milliseconds since the epoch. */
export const AgentThreadSummarySchema = z.object({
  id: z.string(),
  title: z.string(),
  created: z.number(),
  updated: z.number(),
  messageCount: z.number(),
  status: z.enum(["active", "archived"]),
  metadata: z.record(z.string(), z.unknown()),
  /** Where the conversation has a model of its own. */
  model: z.string().optional(),
  agentId: z.string().optional(),
  agentName: z.string().optional(),
  agentIcon: z.string().optional(),
  agentDescription: z.string().optional(),
});
export type AgentThreadSummary = z.infer<typeof AgentThreadSummarySchema>;

export const ThreadListPageSchema = z.object({
  threads: z.array(AgentThreadSummarySchema),
  total: z.number(),
  hasMore: z.boolean(),
  offset: z.number(),
  limit: z.number(),
});
export type ThreadListPage = z.infer<typeof ThreadListPageSchema>;

/** A block that an answer cites. */
export const CitedBlockSchema = z.object({ blockId: z.string(), title: z.string().optional() });
export type CitedBlock = z.infer<typeof CitedBlockSchema>;

export const HistoryMessageSchema = z.object({
  id: z.string(),
  threadId: z.string(),
  role: z.enum(["user", "assistant", "system"]),
  type: z.literal("text"),
  content: z.unknown(),
  timestamp: z.number(),
  /** Of an answer: its run, whose parts follow. */
  executionId: z.string().optional(),
  ir: MessageIRSchema.optional(),
  parts: z.array(TurnPartSchema).optional(),
  /** What the answer cites, by the handles in its text, such as "S1". */
  sources: z.record(z.string(), CitedBlockSchema).optional(),
});
export type HistoryMessage = z.infer<typeof HistoryMessageSchema>;

export const ThreadHistoryPageSchema = z.object({
  /** The newest ones, oldest first. */
  messages: z.array(HistoryMessageSchema),
  total: z.number(),
  hasMore: z.boolean(),
  thread: AgentThreadSummarySchema.optional(),
});
export type ThreadHistoryPage = z.infer<typeof ThreadHistoryPageSchema>;

/** A conversation that goes on with another model. */
export const ForkThreadResultSchema = z.object({
  newThreadId: z.string(),
  newThread: AgentThreadSummarySchema,
  /** What the new conversation begins with; empty where all of it was taken over. */
  summary: z.string(),
  verbatimMessageCount: z.number(),
  summarizedMessageCount: z.number(),
  summarizationCostUsd: z.number(),
});
export type ForkThreadResult = z.infer<typeof ForkThreadResultSchema>;

/** An answer that is wanted, written or interrupted. */
export const ActiveChatSchema = z.object({
  executionId: z.string(),
  threadId: z.string(),
  status: z.enum(["pending", "running", "paused"]),
  /** What the user wrote. */
  prompt: z.string(),
  /** Milliseconds since the epoch. */
  createdAt: z.number(),
  /** The answer so far. What is told of it from now on adds to these. */
  parts: z.array(TurnPartSchema),
  /** The conversation whose answer is written before this one. */
  waitsFor: z.object({ threadId: z.string(), title: z.string() }).optional(),
});
export type ActiveChat = z.infer<typeof ActiveChatSchema>;
