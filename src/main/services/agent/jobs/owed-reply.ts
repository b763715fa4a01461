import { z } from "zod";

/** A message in a chat outside the application, to which the answer of a run is to be sent. */
export const ReplyTargetSchema = z.object({ chatId: z.string(), messageId: z.number() });
export type ReplyTarget = z.output<typeof ReplyTargetSchema>;

/** Its answer has not been sent yet, and may not be written yet. */
export interface OwedReply extends ReplyTarget {
  readonly executionId: string;
  readonly threadId: string;
}
