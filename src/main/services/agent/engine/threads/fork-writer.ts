/*
 * Writes a forked conversation into the engine's stores and translates between the two sides: the
 * fork code works with Date objects, the stores with ISO strings. The owner and the attachments of
 * the summed-up questions are fixed when the writer is made and added on the way, so callers hand
 * over only titles, metadata and messages. The other methods take a thread's id, so saveThread
 * comes first and cleanupThread can take back what was written.
 */
import type { MessageAttachment } from "../../../../../../shared/agent/message-attachment.ts";
import type {
  ForkMemoryWriter,
  InjectedMessage,
  SavedThread,
} from "../../memory/history/fork/fork-memory-writer.ts";
import type { ThreadMetadata } from "../../memory/threads/agent-thread.ts";
import type { EngineStores } from "../engine-stores.ts";

/** Whose the new conversation is. */
export interface ForkOwner {
  readonly agentId: string;
  readonly vaultId: string;
}

/** Writes the conversation that goes on with another model. */
export class ForkWriter implements ForkMemoryWriter {
  readonly #stores: EngineStores;
  readonly #owner: ForkOwner;
  /** They went with the questions that are summed up. */
  readonly #entries: MessageAttachment[];

  constructor(stores: EngineStores, owner: ForkOwner, entries: MessageAttachment[]) {
    this.#stores = stores;
    this.#owner = owner;
    this.#entries = entries;
  }

  async saveThread({ title, metadata }: { title: string; metadata: ThreadMetadata }): Promise<SavedThread> {
    const thread = await this.#stores.threadManager.create({ ...this.#owner, title, metadata });
    return { ...thread, createdAt: new Date(thread.createdAt), updatedAt: new Date(thread.updatedAt) };
  }

  async saveMessages(request: {
    readonly threadId: string;
    readonly messages: readonly InjectedMessage[];
  }): Promise<void> {
    const attachments = this.#entries;
    // A message with metadata is taken for the summary and gets the attachments; the metadata
    // itself is only this mark and isn't stored. With no attachments the key is left out
    // altogether rather than set to an empty list.
    const messages = request.messages.map(({ createdAt, metadata: ofSummary, ...message }) => ({
      ...message,
      ...(ofSummary && attachments.length > 0 && { attachments }),
      stepIndex: 0,
      tokenCount: null,
      createdAt: createdAt.toISOString(),
    }));
    await this.#stores.messageStore.append(request.threadId, messages);
  }

  async updateThread({
    id,
    title,
    metadata,
  }: {
    readonly id: string;
    readonly title?: string;
    readonly metadata?: ThreadMetadata;
  }): Promise<void> {
    // An empty title counts as no title and leaves the present one. The two updates are separate
    // writes, so the title may already have changed when the second one fails.
    if (title) await this.#stores.threadManager.updateTitle(id, title);
    if (metadata) await this.#stores.threadManager.updateMetadata(id, metadata);
  }

  getThread(threadId: string) {
    return this.#stores.threadManager.get(threadId);
  }

  cleanupThread(threadId: string): Promise<void> {
    return this.#stores.threadManager.deleteWithContent(threadId);
  }
}
