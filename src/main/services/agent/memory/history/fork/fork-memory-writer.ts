/*
 * Declares what a fork needs of the storage behind it: creating the new conversation, filling it
 * with messages, and updating the metadata that links conversations. The interface leaves the
 * storage open, so a test can put an in-memory one in its place.
 */
import type { AgentMessage } from "../../messages/agent-message.ts";
import type { ThreadMetadata } from "../../threads/agent-thread.ts";

/** A message that a new conversation begins with. */
export interface InjectedMessage
  extends Pick<AgentMessage, "id" | "role" | "attachments" | "promptProjection" | "ir"> {
  /**
   * Declared here rather than picked from the agent's message, with the text and the time
   * required.
   */
  readonly content: string;
  readonly createdAt: Date;
  readonly metadata?: ThreadMetadata;
}

export interface SavedThread {
  readonly id: string;
  readonly title: string;
  readonly createdAt: Date;
  readonly updatedAt: Date;
  readonly metadata?: ThreadMetadata | undefined;
}

export interface ForkMemoryWriter {
  saveThread(thread: {
    readonly id: string;
    readonly title: string;
    readonly resourceId: string;
    readonly metadata: ThreadMetadata;
  }): Promise<SavedThread>;
  saveMessages(request: {
    readonly threadId: string;
    readonly messages: readonly InjectedMessage[];
  }): Promise<void>;
  /** Lays the metadata over what there is. */
  updateThread(changes: {
    readonly id: string;
    readonly title?: string;
    readonly metadata?: ThreadMetadata;
  }): Promise<void>;
  /**
   * Null stands for a conversation that doesn't exist; otherwise the metadata is required, unlike
   * in a saved thread.
   */
  getThread(
    threadId: string,
  ): Promise<{ readonly id: string; readonly title: string; readonly metadata: ThreadMetadata } | null>;
  /** Removes a conversation with all that belongs to it. */
  cleanupThread?(threadId: string): Promise<void>;
}
