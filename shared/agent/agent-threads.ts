import { z } from "zod";
import type { MessageAttachment } from "./message-attachment.ts";
import type { MessageIR } from "./message-ir.ts";
import type { TurnPart } from "./turn-parts.ts";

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

export interface ThreadListPage {
  threads: AgentThreadSummary[];
  total: number;
  hasMore: boolean;
  offset: number;
  limit: number;
}

export interface ThreadDeletionPreview {
  /** What "Ask again" has put into the archive of these conversations, the oldest first. */
  readonly formerIds: readonly string[];
  /** Of all these, the conversations that a kept copy holds. */
  readonly copiedIds: readonly string[];
}

/** A conversation in which something was said that was looked for. */
export interface FoundConversation {
  readonly thread: AgentThreadSummary;
  /** Missing where the conversation is called like that. */
  readonly messageId?: string;
  /** What stands around the first find. */
  readonly text: string;
  readonly saidAt: number;
}

/** A block that an answer cites. */
export interface CitedBlock {
  blockId: string;
  /** The entry that has it. Older answers don't know it. */
  documentId?: number | undefined;
  title?: string | undefined;
}

export interface HistoryMessage {
  id: string;
  threadId: string;
  role: "user" | "assistant" | "system";
  type: "text";
  content: unknown;
  timestamp: number;
  /** What went with a question. */
  attachments?: MessageAttachment[] | undefined;
  /** The run that answers. Of an answer, its parts follow. */
  executionId?: string | undefined;
  ir?: MessageIR | undefined;
  parts?: TurnPart[] | undefined;
  /** What the answer cites, by the handles in its text, such as "S1". */
  sources?: Record<string, CitedBlock> | undefined;
}

export interface ThreadHistoryPage {
  /** The newest ones, oldest first. */
  messages: HistoryMessage[];
  total: number;
  hasMore: boolean;
  /** Missing where there is no such conversation, or where it could not be read. */
  thread?: AgentThreadSummary | undefined;
  hasFailed?: true;
}

/** A conversation that goes on with another model. */
export interface ForkThreadResult {
  newThreadId: string;
  newThread: AgentThreadSummary;
  /** What the new conversation begins with; empty where all of it was taken over. */
  summary: string;
  verbatimMessageCount: number;
  summarizedMessageCount: number;
  summarizationCostUsd: number;
}

/** What it takes to go on with a conversation elsewhere. */
export interface ForkPreview {
  /** How many messages have to be summed up. */
  summarizedMessageCount: number;
  /** What the summary will cost at most likely. Null for a model of which nothing is known. */
  estimatedCostUsd: number | null;
  /** The names of the attached files, which go along. */
  files: string[];
  /** The titles of the attached entries that the other model may read as well. */
  entries: string[];
}

/** Why a conversation doesn't go on elsewhere. "cost-risen" stands for more than the user has agreed to. */
export type ForkRefusal = "missing-estimate" | "hitl-unavailable" | "timed-out" | "rejected" | "cost-risen";

/** An answer that is wanted, written or interrupted. */
export interface ActiveChat {
  executionId: string;
  threadId: string;
  status: "pending" | "running" | "paused";
  /** What the user wrote. */
  prompt: string;
  /** Milliseconds since the epoch. */
  createdAt: number;
  /** The answer so far. What is told of it from now on adds to these. */
  parts: TurnPart[];
  /** The conversation whose answer is written before this one. */
  waitsFor?: { threadId: string; title: string } | undefined;
}
