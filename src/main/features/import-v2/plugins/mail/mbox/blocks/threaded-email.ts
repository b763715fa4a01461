import type { EmailMessage } from "../conversion/email-message.ts";

/** A mail with its place in its thread. Its `id` is the name of its block. */
export interface ThreadedEmail extends EmailMessage {
  readonly threadId: string;
  /** From 0, by time. */
  readonly threadSequence: number;
}
