/*
 * Reads the conversation files of an export in two passes. In the first, add streams a file
 * through the analysis and notes its messages and attachments on the way; in the second, read
 * streams the accepted files again. Both passes use #readFile, which checks the structure of each
 * item. The names and totals are complete only after the last add, so whatever needs them has to
 * wait for that.
 */
import { messageOf } from "../../../../libs/message-of.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import { UnusableExportError } from "../../shared/unusable-export-error.ts";
import { MessageNames } from "../ai-conversations/message-names.ts";
import { readJsonList } from "../ai-conversations/read-json-list.ts";
import { analyzeChatGptConversations } from "./analyze-conversations.ts";
import { AttachmentNames } from "./attachment-names.ts";
import { getConversationMessages } from "./conversation-messages.ts";
import { assertConversationStructure, type ChatGptConversation } from "./export-records.ts";
import { exportTime } from "./export-time.ts";
import type { ChatGptSourceAnalysis } from "./source-analysis.ts";

/** The whole list, or a numbered piece of it. */
export const CONVERSATIONS_FILE_PATTERN = /^conversations(?:-(\d+))?\.json$/;

const CHUNK_BYTES = 1024 * 1024;

/** The names that are conversation files, in the order in which they are read. */
export function selectConversationFiles(names: readonly string[]): string[] {
  // The file without a number counts as -1 and so comes first. The others compare by value: 2
  // stands before 10, which a sort by text would turn round.
  const numberOf = (name: string) => Number(CONVERSATIONS_FILE_PATTERN.exec(name)?.[1] ?? -1);
  return names
    .filter((name) => CONVERSATIONS_FILE_PATTERN.test(name))
    .sort((a, b) => numberOf(a) - numberOf(b));
}

/**
 * The conversations of an export. All of them together may not fit into memory, so each file is read twice: a damaged
 * one must be known before anything is imported.
 */
export class ConversationFiles {
  readonly analyses: ChatGptSourceAnalysis[] = [];
  readonly messageNames = new MessageNames();
  readonly attachmentNames = new AttachmentNames();
  readonly fileNames: string[] = [];
  count = 0;
  totalMessages = 0;
  readonly #paths: string[] = [];
  readonly #context: PluginContext;

  constructor(context: PluginContext) {
    this.#context = context;
  }

  /** Tests and analyses a file, and takes it into the list. */
  async add(path: string): Promise<void> {
    const { fsApi, logger } = this.#context;
    const { size: fileSizeBytes } = await fsApi.stat(path);
    try {
      this.analyses.push(await analyzeChatGptConversations(this.#readCounting(path), { fileSizeBytes }));
    } catch (error) {
      // The cause tells what the schema objected to and is logged here; the error itself goes on
      // to the caller unchanged.
      if (error instanceof UnusableExportError && error.cause) {
        logger.warn("[ChatGPT] A conversation has an unknown structure", { issue: messageOf(error.cause) });
      }
      throw error;
    }
    // Reached only after the analysis has read the whole file, so read never yields from one that
    // failed.
    this.#paths.push(path);
    this.fileNames.push(fsApi.basename(path));
  }

  async *read(): AsyncGenerator<ChatGptConversation> {
    for (const path of this.#paths) yield* this.#readFile(path);
  }

  async *#readCounting(path: string): AsyncGenerator<ChatGptConversation> {
    for await (const conversation of this.#readFile(path)) {
      const { id, create_time, mapping } = conversation;
      this.count += 1;
      // One without an id or a mapping has nothing to note, but is still counted and yielded to
      // the analysis.
      if (id && mapping) {
        const messages = getConversationMessages(mapping).map(({ message }) => message);
        for (const message of messages) this.attachmentNames.noteMessage(message);
        const messageIds = messages.map((message) => message.id);
        this.totalMessages += messageIds.length;
        this.messageNames.note(id, exportTime(create_time).getTime(), messageIds);
      }
      yield conversation;
    }
  }

  async *#readFile(path: string): AsyncGenerator<ChatGptConversation> {
    const { fsApi, cancellationToken } = this.#context;
    let position = 0;
    const chunks = fsApi.createReadStream(path, { highWaterMark: CHUNK_BYTES });
    for await (const item of readJsonList(chunks, "ChatGPT")) {
      // Asked before each conversation, so that a cancel takes effect in the middle of a large
      // file.
      cancellationToken.throwIfCancelled();
      // Starts at 1 in each file, as the error message names the conversation by it.
      position += 1;
      yield assertConversationStructure(item, position);
    }
  }
}
