import { X_TWITTER } from "../../../../../../shared/datasources/sources/x-twitter.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import { reportFailedEntry } from "../../shared/report-failed-entry.ts";
import { findParts, readArchiveFile } from "./archive-list.ts";
import { type Conversation, readConversation } from "./archive-records.ts";

/** The two kinds of conversations: where they lie, today and in older archives, and what they are called. */
export const DIRECT_CONVERSATIONS = {
  label: "DM",
  fileNames: ["direct-messages.js", "direct-message.js"],
  collectionUid: "twitter-direct-messages-root",
} as const;
export const GROUP_CONVERSATIONS = {
  label: "Group",
  fileNames: ["direct-messages-group.js", "direct-message-group.js"],
  collectionUid: "twitter-group-conversations-root",
} as const;

export type ConversationKind = typeof DIRECT_CONVERSATIONS | typeof GROUP_CONVERSATIONS;

interface KeptConversation {
  /** Among all of the archive. */
  position: number;
  entryCount: number;
}

const MOST_SAMPLES = 20;

/** The conversations of an archive. They are read anew each time: all of them together may not fit into memory. */
export class ConversationList {
  readonly kind: ConversationKind;
  readonly #context: PluginContext;
  readonly #paths: string[] = [];
  readonly #kept = new Map<string, KeptConversation>();
  readonly #repeatedIds: string[] = [];
  #total = 0;
  /** Those without an id, or of another form. */
  unreadableCount = 0;

  constructor(kind: ConversationKind, context: PluginContext) {
    this.kind = kind;
    this.#context = context;
  }

  /** As the archive has them. */
  get total(): number {
    return this.#total;
  }

  /** Without those that the archive repeats. */
  get count(): number {
    return this.#kept.size;
  }

  /** What is said and what happens in those that are kept. */
  get entryCount(): number {
    return [...this.#kept.values()].reduce((sum, { entryCount }) => sum + entryCount, 0);
  }

  /** A file that can't be read costs only itself. */
  async open(dataFolder: string): Promise<void> {
    const { fsApi, logger, cancellationToken, pushWarning, reportUnread } = this.#context;
    const { fileNames, collectionUid } = this.kind;
    for (const path of await findParts(dataFolder, fileNames, this.#context)) {
      try {
        await this.#addFile(path);
      } catch (error) {
        cancellationToken.throwIfCancelled();
        logger.warn(`Failed to parse ${fsApi.basename(path)}`, { error: messageOf(error) });
        const message = `The conversations in "${fsApi.basename(path)}" could not be read.`;
        pushWarning({ code: "UNREADABLE_CONVERSATIONS", message, leftOut: { files: 1 } });
        reportUnread({ uid: collectionUid });
      }
    }
  }

  async #addFile(path: string): Promise<void> {
    const found: (readonly [id: string, entryCount: number])[] = [];
    let unreadableCount = 0;
    for await (const conversation of this.#readFile(path)) {
      if (conversation) found.push([conversation.conversationId, conversation.messages.length]);
      else unreadableCount += 1;
    }
    this.#paths.push(path);
    this.#noteUnreadable(unreadableCount);
    for (const [id, entryCount] of found) this.#deduplicate(id, entryCount);
  }

  #noteUnreadable(count: number): void {
    this.unreadableCount += count;
    const { collectionUid: uid } = this.kind;
    const error = new Error("It has no id, or an unknown form");
    for (let index = 0; index < count; index += 1) {
      reportFailedEntry(X_TWITTER, { uid, name: undefined, error }, this.#context);
    }
  }

  /** Of those with one id, the longest is kept, in the place of the first. */
  #deduplicate(id: string, entryCount: number): void {
    const position = this.#total;
    this.#total += 1;
    const known = this.#kept.get(id);
    if (known) this.#repeatedIds.push(id);
    if (!known || entryCount > known.entryCount) this.#kept.set(id, { position, entryCount });
  }

  warnOfDuplicates(): void {
    const duplicateCount = this.#repeatedIds.length;
    if (duplicateCount === 0) return;
    const { label } = this.kind;
    this.#context.pushWarning({
      code: "DUPLICATE_CONVERSATIONS",
      message: `Removed ${duplicateCount} duplicate ${label} conversations from source data`,
      details: {
        type: label,
        duplicateCount,
        totalConversations: this.total,
        uniqueConversations: this.count,
        duplicateConversationIds: this.#repeatedIds.slice(0, MOST_SAMPLES),
      },
    });
  }

  async *read(): AsyncGenerator<Conversation> {
    for (const path of this.#paths) {
      for await (const conversation of this.#readFile(path)) if (conversation) yield conversation;
    }
  }

  /** Each with its place among those that are kept, from 1. */
  async *readKept(): AsyncGenerator<readonly [conversation: Conversation, ordinal: number]> {
    const ordinals = new Map([...this.#kept.keys()].map((id, index) => [id, index + 1]));
    let position = 0;
    for await (const conversation of this.read()) {
      const { conversationId: id } = conversation;
      if (this.#kept.get(id)?.position === position) yield [conversation, ordinals.get(id)!];
      position += 1;
    }
  }

  async *#readFile(path: string): AsyncGenerator<Conversation | undefined> {
    for await (const item of readArchiveFile(path, this.#context, "conversation")) {
      yield readConversation(item);
    }
  }
}
