import { IMESSAGE } from "../../../../../../shared/datasources/sources/imessage.ts";
import { mapAhead } from "../../../../libs/map-ahead.ts";
import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import type { ContactLookup } from "../../shared/address-book/contact-lookup.ts";
import type { BlockWriter } from "../../shared/block-writer.ts";
import { reportFailedEntry } from "../../shared/report-failed-entry.ts";
import { isCutOff } from "../../shared/sqlite-source/is-cut-off.ts";
import { AttachmentScan } from "./attachments/attachment-scan.ts";
import { type IMessageBuildContext, nameOfAddress } from "./blocks/build-context.ts";
import { buildChatBlock, nameOfChat } from "./blocks/chat-blocks.ts";
import { buildMessageBlock } from "./blocks/message-blocks.ts";
import { buildOrphanReactionBlock } from "./blocks/orphan-reaction-block.ts";
import { buildReactionIndex, isReactionRow } from "./blocks/reaction-index.ts";
import { MESSAGES_AT_ONCE, PageEnricher } from "./enrichment/page-enricher.ts";
import type { ChatMessage, ChatRow } from "./messages-rows.ts";
import { digestChats } from "./source/digest-chats.ts";
import type { ChatRecord, JoinedAttachment, MessagesDatabase } from "./source/messages-database.ts";
import type { MessagesSource } from "./source/open-source.ts";

const RECORDS_BETWEEN_PROGRESS = 100;
const PAGES_AHEAD = 2;
const MAX_ERRORS_TOLD = 5;

/** Makes blocks of all chats, their messages and what was said to these. */
export class ChatsImport {
  readonly counts = {
    chatsProcessed: 0,
    messagesProcessed: 0,
    attachmentsProcessed: 0,
    tapbacksSuppressed: 0,
    errorsEncountered: 0,
    orphanReactions: 0,
  };
  readonly matched = { handlesMatched: 0, uniqueHandlesMatched: new Set<string>() };
  /** Whoever has several addresses counts once, if the contacts tell so. */
  participantCount = 0;
  /** Those that messages have, without what was taken back. */
  reactionCount = 0;
  readonly attachments: AttachmentScan;
  readonly enricher: PageEnricher;
  readonly #source: MessagesSource;
  readonly #database: MessagesDatabase;
  readonly #context: PluginContext;
  readonly #writer: BlockWriter;

  constructor(
    source: MessagesSource,
    database: MessagesDatabase,
    writer: BlockWriter,
    context: PluginContext,
  ) {
    this.#source = source;
    this.#database = database;
    this.#writer = writer;
    this.#context = context;
    this.attachments = new AttachmentScan(source, context);
    this.enricher = new PageEnricher(source.workFolder, context);
  }

  async run(contactLookup: ContactLookup | undefined): Promise<void> {
    const { emitProgress, logger } = this.#context;
    const attachments = this.#database.listAttachments();
    this.counts.attachmentsProcessed = attachments.length;
    const itemCount = this.#database.chats.length + this.#database.count("message") + attachments.length;
    emitProgress(0, `Processing ${itemCount} items`);
    await this.attachments.prescanAttachments(attachments);
    const { reactionIndex, chatMessageCounts } = this.#indexReactions();
    logger.info("Reaction index built", { targets: reactionIndex.size });
    const shownWith = {
      attachmentsByMessageGuid: this.attachments.byMessage,
      ...(contactLookup && { contactLookup }),
      reactionIndex,
    };
    // What the missing end of a database has cost need not change a digest: the next update has to read all again.
    const isWhole = !(await isCutOff(this.#source.databasePath));
    const buildContext: IMessageBuildContext = {
      ...shownWith,
      chatDigests: isWhole ? digestChats(this.#database, shownWith) : new Map(),
      chatMessageCounts,
      enrichedMessages: new Map(),
      chatHandleMap: this.#database.participants,
      handleMap: this.#database.handles,
      chatHasAttachments: new Set(
        this.attachments.listMessageGuids().flatMap((guid) => this.#database.listChatsOf(guid)),
      ),
      resourceRegistry: this.attachments.stored,
    };
    this.participantCount = this.#countParticipants(buildContext);
    await this.#writeChats(buildContext, attachments);
    await this.#writeOrphanReactions(buildContext);
    await this.#writer.flush();
    this.#reportEnd();
  }

  #countParticipants(context: IMessageBuildContext): number {
    const addresses = new Set([...this.#database.participants.values()].flat());
    return new Set(Array.from(addresses, (address) => nameOfAddress(address, context) ?? address)).size;
  }

  /** Reactions count for the messages that they are on, not as messages. */
  #indexReactions() {
    const rowCounts = this.#database.countRowsByChat();
    const rows = this.#database.listReactions().filter(isReactionRow);
    for (const { chat_id } of rows) {
      if (chat_id !== null) rowCounts.set(chat_id, rowCounts.get(chat_id)! - 1);
    }
    const reactionIndex = buildReactionIndex(rows, this.#database.handles);
    const chatMessageCounts = new Map(
      this.#database.chats.map(({ chat_ROWID, guid }) => [guid, rowCounts.get(chat_ROWID) ?? 0]),
    );
    return { reactionIndex, chatMessageCounts };
  }

  async #writeChats(
    buildContext: IMessageBuildContext,
    attachments: readonly JoinedAttachment[],
  ): Promise<void> {
    const { cancellationToken } = this.#context;
    const unchanged = new Set(this.#database.chats.filter((chat) => this.#isUnchanged(chat, buildContext)));
    for (const { guid } of unchanged) this.#context.reportUnread({ uid: guid, isUnchanged: true });
    // The attachments are decoded with the first page.
    const waiting = [attachments];
    const enrich = async (page: readonly ChatRecord[]) => {
      const messages = page.flatMap((record) => (record.kind === "message" ? record.message : []));
      return { page, enrichedMessages: await this.enricher.enrich(messages, waiting.shift()) };
    };
    const total = this.#countRecords(unchanged);
    let done = 0;
    const pages = this.#database.iterateRecords(MESSAGES_AT_ONCE, (chat) => !unchanged.has(chat));
    for await (const { page, enrichedMessages } of mapAhead(pages, PAGES_AHEAD, enrich)) {
      const context = { ...buildContext, enrichedMessages };
      for (const record of page) {
        cancellationToken.throwIfCancelled();
        await this.#writer.write(
          record.kind === "chat"
            ? this.#buildChat(record.chat, context)
            : this.#buildMessage(record.message, context),
        );
        if (done % RECORDS_BETWEEN_PROGRESS === 0) {
          this.#context.emitProgress((done / total) * 90 + 5, `Processing ${done + 1}/${total}`);
        }
        done += 1;
      }
    }
  }

  /** The chats, and the messages of those that will be read. */
  #countRecords(unchanged: ReadonlySet<ChatRow>): number {
    const { chats } = this.#database;
    const rowCounts = this.#database.countJoinsByChat("chat_message_join");
    return chats.reduce(
      (sum, chat) => sum + 1 + (unchanged.has(chat) ? 0 : (rowCounts.get(chat.chat_ROWID) ?? 0)),
      0,
    );
  }

  /** Whether the vault has all messages of a chat as they are now. */
  #isUnchanged(
    { guid, chat_ROWID }: ChatRow,
    { chatDigests, chatMessageCounts }: IMessageBuildContext,
  ): boolean {
    const { knownBlocks } = this.#context;
    const digest = knownBlocks?.metadataOf(guid)?.processed_data?.digest;
    return (
      digest !== undefined &&
      digest === chatDigests.get(chat_ROWID) &&
      knownBlocks?.countChildren(guid) === chatMessageCounts.get(guid)
    );
  }

  #buildChat(chat: ChatRow, context: IMessageBuildContext): PluginBlockOutput[] {
    return this.#guard(chat.guid, chat.guid, context, () => {
      const lastTime = chat.last_read_message_timestamp ? null : this.#database.findLastTime(chat.chat_ROWID);
      const block = buildChatBlock(chat, lastTime, context);
      this.counts.chatsProcessed += 1;
      return block;
    });
  }

  #buildMessage(message: ChatMessage, context: IMessageBuildContext): PluginBlockOutput[] {
    if (isReactionRow(message)) {
      this.counts.tapbacksSuppressed += 1;
      return [];
    }
    return this.#guard(message.guid, message.chat_guid, context, () => {
      const block = buildMessageBlock(message, context, this.matched);
      this.counts.messagesProcessed += 1;
      return block;
    });
  }

  async #writeOrphanReactions(buildContext: IMessageBuildContext): Promise<void> {
    for (const [targetGuid, reactions] of buildContext.reactionIndex) {
      this.#context.cancellationToken.throwIfCancelled();
      if (this.#database.hasMessage(targetGuid)) {
        this.reactionCount += reactions.filter(({ removed }) => !removed).length;
        continue;
      }
      const blocks = reactions.flatMap((reaction) =>
        this.#guard(targetGuid, null, buildContext, () => buildOrphanReactionBlock(reaction, targetGuid)),
      );
      this.counts.orphanReactions += blocks.length;
      await this.#writer.write(blocks);
    }
  }

  #guard(
    uid: string,
    chatGuid: string | null,
    context: IMessageBuildContext,
    build: () => PluginBlockOutput,
  ): PluginBlockOutput[] {
    try {
      return [build()];
    } catch (error) {
      const chat = this.#database.chats.find(({ guid }) => guid === chatGuid);
      const name = chat && nameOfChat(chat, context);
      reportFailedEntry(IMESSAGE, { uid, name, isPart: uid !== chatGuid, error }, this.#context);
      this.counts.errorsEncountered += 1;
      return [];
    }
  }

  #reportEnd(): void {
    const { emitProgress, logger } = this.#context;
    const { blocksWritten } = this.#writer;
    const { errors, ...enriched } = this.enricher.stats;
    logger.info("iMessage preTransform: enrichment complete", { ...enriched, errors: errors.length });
    if (errors.length > 0) {
      logger.warn("iMessage enrichment had errors", { errors: errors.slice(0, MAX_ERRORS_TOLD) });
    }
    emitProgress(100, `Completed: ${blocksWritten} blocks`);
    logger.info("iMessage transformation complete", {
      blocksWritten,
      ...this.counts,
      handlesMatched: this.matched.handlesMatched,
      uniqueHandlesMatched: this.matched.uniqueHandlesMatched.size,
    });
  }
}
