import { z } from "zod";
import type { AgentJob } from "./agent-job.ts";

/** A message in a chat outside the application, to which the answer of a run is to be sent. */
export const ReplyTargetSchema = z.object({
  /** Each bot numbers messages anew. */
  botId: z.string(),
  chatId: z.string(),
  messageId: z.number(),
});
export type ReplyTarget = z.output<typeof ReplyTargetSchema>;

/** Its answer has not been sent yet, and may not be written yet. */
export interface OwedReply extends ReplyTarget {
  readonly executionId: string;
  /** A workflow brings what an answer has promised, if it has anything to say. */
  readonly type: AgentJob["type"];
  readonly threadId: string;
}
