import { z } from "zod";
import { AttachmentRefSchema } from "./attachment-ref.ts";

const IdsSchema = z.array(z.union([z.string(), z.number()])).readonly();

/** What a message may have read. What is missing is not restricted. */
export const ChatScopeParamsSchema = z.looseObject({
  datastoreIds: IdsSchema.optional(),
  datasourceIds: IdsSchema.optional(),
  tagIds: IdsSchema.optional(),
  projectId: z.union([z.string(), z.number()]).optional(),
  /** Block times in milliseconds. */
  timeRange: z
    .object({ start: z.number().optional(), end: z.number().optional(), field: z.enum(["ctime", "mtime"]) })
    .partial()
    .optional(),
});

/** One message of the user for the assistant. */
export const StreamChatRequestSchema = z.object({
  /** Without it, the message begins a conversation. */
  threadId: z.string().min(1).optional(),
  prompt: z.string(),
  modelId: z.string().optional(),
  providerId: z.string().optional(),
  /** Only who begins a conversation chooses its agent. */
  agentId: z.string().optional(),
  vaultId: z.string().optional(),
  scopeParams: ChatScopeParamsSchema.optional(),
  context: z
    .object({ threadId: z.string(), resourceId: z.string(), metadata: z.record(z.string(), z.unknown()) })
    .partial()
    .optional(),
  attachmentRefs: z.array(AttachmentRefSchema).optional(),
});
export type StreamChatRequest = z.infer<typeof StreamChatRequestSchema>;

export const StreamChatResultSchema = z.object({
  /** Names the answer that is on its way, in all that is told of it. */
  executionId: z.string(),
  threadId: z.string(),
});
export type StreamChatResult = z.infer<typeof StreamChatResultSchema>;
