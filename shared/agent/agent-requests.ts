import { z } from "zod";
import { StreamChatRequestSchema } from "./stream-chat.ts";

const Metadata = z.record(z.string(), z.unknown());
const AboveZero = z.number().positive();
const UserInitiated = z.literal(true);

export const ListThreadsRequestSchema = z.object({
  limit: AboveZero.default(50),
  offset: z.number().nonnegative().default(0),
  search: z.string().optional(),
  vaultId: z.string().optional(),
  filters: z
    .object({
      isPinned: z.boolean(),
      isArchived: z.boolean(),
      tags: z.array(z.string()).readonly(),
      projectId: z.string(),
      agent: z.string(),
      dateRange: z.object({ start: z.number(), end: z.number() }),
    })
    .partial()
    .optional(),
  sortBy: z.enum(["updated", "created", "title"]).default("updated"),
  sortOrder: z.enum(["asc", "desc"]).default("desc"),
});
export type ListThreadsRequest = z.input<typeof ListThreadsRequestSchema>;

export const FindSaidRequestSchema = z.object({
  vaultId: z.string().optional(),
  /** As somebody typed it. */
  query: z.string(),
  limit: z.int().positive().default(20),
});
export type FindSaidRequest = z.input<typeof FindSaidRequestSchema>;

export const GetThreadRequestSchema = z.object({ threadId: z.string(), vaultId: z.string().optional() });
export type GetThreadRequest = z.infer<typeof GetThreadRequestSchema>;

export const CreateThreadRequestSchema = z
  .object({ title: z.string(), metadata: Metadata, agentId: z.string(), vaultId: z.string() })
  .partial();
export type CreateThreadRequest = z.infer<typeof CreateThreadRequestSchema>;

export const ThreadIdRequestSchema = z.object({ threadId: z.string() });
export type ThreadIdRequest = z.infer<typeof ThreadIdRequestSchema>;

export const UpdateThreadRequestSchema = z.object({
  threadId: z.string().min(1),
  title: z.string().optional(),
  metadata: Metadata.optional(),
  /** Null leaves the thread without a model of its own. */
  model: z.string().nullable().optional(),
  status: z.enum(["active", "archived"]).optional(),
});
export type UpdateThreadRequest = z.infer<typeof UpdateThreadRequestSchema>;

export const ThreadIdsRequestSchema = z.object({ threadIds: z.array(z.string().min(1)).readonly() });

export const BranchThreadRequestSchema = z.object({
  threadId: z.string().min(1),
  /** The new conversation ends before this message. */
  messageId: z.string().min(1),
});
export type BranchThreadRequest = z.infer<typeof BranchThreadRequestSchema>;

export const ForkThreadRequestSchema = z.object({
  sourceThreadId: z.string().min(1),
  /** Sums up what was said so far. */
  sourceModelId: z.string().min(1),
  targetModelId: z.string().min(1),
  agentId: z.string().min(1),
  /** What the user has agreed to pay for the summary, in US dollars. */
  acceptedCostUsd: z.number().nonnegative().optional(),
  options: z
    .object({
      summaryStrategy: z.enum(["hybrid", "narrative", "bullets"]),
      /** How many of the latest messages are taken over word for word. */
      verbatimTailCount: z.int().nonnegative(),
    })
    .partial()
    .optional(),
});
export type ForkThreadRequest = z.infer<typeof ForkThreadRequestSchema>;

export const GetHistoryRequestSchema = z.object({
  threadId: z.string().min(1),
  limit: z.int().positive().default(50),
  agentId: z.string().optional(),
  /** The id of a message: the page ends with the one before it. */
  before: z.string().optional(),
});
export type GetHistoryRequest = z.input<typeof GetHistoryRequestSchema>;

/** About a message that isn't sent yet. */
export const FindUnreadableBlocksRequestSchema = StreamChatRequestSchema.pick({
  threadId: true,
  agentId: true,
  scopeParams: true,
}).extend({ vaultId: z.string().min(1), blockIds: z.array(z.string()).readonly() });
export type FindUnreadableBlocksRequest = z.infer<typeof FindUnreadableBlocksRequestSchema>;

export const GetProvidersRequestSchema = z.object({ includeModels: z.boolean().default(true) });

/** A person's answer to what the assistant asked. */
export const HITLRespondRequestSchema = z.object({
  requestId: z.string().min(1),
  accepted: z.boolean(),
  data: z
    .looseObject({
      inputValue: z.string().optional(),
      userInitiated: UserInitiated.optional(),
      selectedIds: z.array(z.string()).optional(),
      selectedValues: z.array(z.unknown()).optional(),
      acknowledgedItems: z.array(z.string()).optional(),
    })
    .optional(),
  comment: z.string().optional(),
  /** "Always allow": spares the same agent the same question about the same action. */
  rememberForAgent: z.boolean().optional(),
});
export type HITLRespondRequest = z.infer<typeof HITLRespondRequestSchema>;

export const PageLimitRequestSchema = z.object({ limit: AboveZero.default(50) });
export type PageLimitRequest = z.input<typeof PageLimitRequestSchema>;

export const HITLRequestIdRequestSchema = z.object({
  requestId: z.string().min(1),
  reason: z.string().optional(),
});
export type HITLRequestIdRequest = z.infer<typeof HITLRequestIdRequestSchema>;

/** Names what a card shows only in part. */
export const HITLWholeFactRequestSchema = z.object({
  requestId: z.string().min(1),
  fact: z.object({ label: z.string(), value: z.string() }),
});
export type HITLWholeFactRequest = z.infer<typeof HITLWholeFactRequestSchema>;

/** What only a person's own doing may ask for. */
export const UserInitiatedRequestSchema = z.object({
  userInitiated: UserInitiated,
  reason: z.string().optional(),
  source: z.string().optional(),
});
export type UserInitiatedRequest = z.infer<typeof UserInitiatedRequestSchema>;

export interface SuccessResult {
  success: boolean;
  error?: string | undefined;
}
