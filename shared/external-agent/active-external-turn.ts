import type { ActiveChat } from "../agent/agent-threads.ts";
import type { MessageAttachment } from "../agent/message-attachment.ts";
import type { ProviderKind } from "./provider-instance.ts";

/** A question that a program outside is answering. */
export interface ActiveExternalTurn
  extends Pick<ActiveChat, "executionId" | "threadId" | "prompt" | "createdAt" | "parts"> {
  /** By which it is stopped. */
  runId: string;
  providerKind: ProviderKind;
  attachments?: readonly MessageAttachment[] | undefined;
}
