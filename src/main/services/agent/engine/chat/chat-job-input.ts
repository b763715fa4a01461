import { z } from "zod";
import { StreamChatRequestSchema } from "../../../../../../shared/agent/stream-chat.ts";
import { DEFAULT_AGENT_ID } from "../../agents/agent-configuration.ts";
import type { AgentJob } from "../../jobs/agent-job.ts";

// A request without a conversation has been given one before it became a job.
const ChatJobInputSchema = StreamChatRequestSchema.extend({
  threadId: z.string().min(1),
  agentId: z.string().min(1).default(DEFAULT_AGENT_ID),
  vaultId: z.string().default(""),
});

/** A message that waits for its answer. */
export type ChatJobInput = z.output<typeof ChatJobInputSchema>;

export function readChatJobInput({ input }: Pick<AgentJob, "input">): ChatJobInput {
  return ChatJobInputSchema.parse(input);
}
