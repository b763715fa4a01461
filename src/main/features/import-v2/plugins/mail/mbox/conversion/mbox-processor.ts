/*
 * Converts the messages of an mbox archive into email records, which are either collected in
 * memory or written to a JSON file one at a time. The public methods differ only in where the
 * records go: a batch runs through #convertAll, which hands each converted record to a `take` step
 * and each message that failed to an optional `refuse` step. A failed message is counted and the
 * batch goes on, whereas an error of the reader or of a step ends it. Archive and output go
 * through fsApi when there is one; without it archives are read from disk, but output to a path is
 * refused.
 */
import { createReadStream } from "node:fs";
import type { Readable } from "node:stream";
import { messageOf } from "../../../../../../libs/message-of.ts";
import { pathExists } from "../../../../../../libs/path-exists.ts";
import type { MboxMessage } from "../reading/mbox-message.ts";
import { mboxReaderGenerator } from "../reading/mbox-reader-generator.ts";
import type { EmailMessage } from "./email-message.ts";
import { createJsonStreamWriter, type JsonStreamWriter } from "./json-stream-writer.ts";
import { MboxMessageConverter } from "./mbox-message-converter.ts";

export interface BatchResult {
  /** None when they went to a file one by one. */
  readonly messages: readonly EmailMessage[];
  /** In seconds. */
  readonly processingTime: number;
  /**
   * Converted messages only: when 2 of 10 fail, this is 8 and errorCount is 2, while totalSize
   * covers all 10.
   */
  readonly messageCount: number;
  /** In bytes. */
  readonly totalSize: number;
  readonly errorCount: number;
}

export interface JsonOutput {
  readonly outputPath?: string;
  readonly prettyPrint?: boolean;
  readonly streamOutput?: boolean;
}

/** What stands in for a message that can't be read. */
type FailedMessage = Pick<EmailMessage, "id" | "subject" | "from" | "date" | "attachments"> & {
  readonly error: string;
};

/**
 * The count is that of converted records so far, so a message that failed is reported with the
 * count unchanged.
 */
export type ProgressCallback<Message = EmailMessage> = (count: number, message: Message) => void;

/**
 * Both steps are awaited before the next message is taken up, so a slow writer holds back the
 * reader.
 */
interface BatchSteps {
  readonly take: (email: EmailMessage) => void | Promise<void>;
  readonly refuse?: (message: MboxMessage, number: number, error: unknown) => Promise<void>;
}

/** Turns single messages or a whole archive into records. */
export class MboxProcessor extends MboxMessageConverter {
  async processFile(path: string, onProgress?: ProgressCallback): Promise<BatchResult> {
    return this.processStream(await this.#openArchive(path), onProgress);
  }

  /** Keeps all records in memory, so it suits small archives only. */
  async processStream(input: Readable, onProgress?: ProgressCallback): Promise<BatchResult> {
    const messages: EmailMessage[] = [];
    const take = (email: EmailMessage) => {
      messages.push(email);
      onProgress?.(messages.length, email);
    };
    return { ...(await this.#convertAll(input, { take })), messages };
  }

  async processFileToJson(
    path: string,
    output: JsonOutput = {},
    onProgress?: ProgressCallback,
  ): Promise<BatchResult> {
    // An explicit false in the call wins over a true in the config.
    if (output.streamOutput ?? this.config.streamOutput) {
      return this.processFileToJsonStreamed(path, output, onProgress as ProgressCallback<object>);
    }
    const result = await this.processFile(path, onProgress);
    if (output.outputPath) await this.toJson(result.messages, output);
    return result;
  }

  async processFileToJsonStreamed(
    path: string,
    { outputPath, prettyPrint = this.config.prettyPrint }: JsonOutput = {},
    onProgress?: ProgressCallback<EmailMessage | FailedMessage>,
  ): Promise<BatchResult> {
    const input = await this.#openArchive(path);
    if (outputPath && !this.fsApi) {
      // The archive is already open at this point, and its stream would stay open if the error
      // were thrown alone.
      input.destroy();
      throw new Error(
        "MboxProcessor.processFileToJsonStreamed: fsAPI is required for vault-scoped output operations",
      );
    }
    // Without an output path the messages are still converted, counted and reported, but their
    // records are kept nowhere.
    const writer = outputPath ? await createJsonStreamWriter(outputPath, this.fsApi, prettyPrint) : undefined;
    const result = await this.#convertInto(writer, input, onProgress);
    // Closes after success only; when the batch fails, #convertInto has closed the writer already.
    await writer?.close();
    return { ...result, messages: [] };
  }

  /** Gives the JSON text, unless it goes to a file. */
  async toJson(
    messages: readonly EmailMessage[],
    {
      outputPath,
      prettyPrint = this.config.prettyPrint,
      streamOutput = this.config.streamOutput,
    }: JsonOutput = {},
  ): Promise<string | undefined> {
    const toText = () => JSON.stringify(messages, null, prettyPrint ? 2 : undefined);
    if (!outputPath) return toText();
    if (!this.fsApi) {
      throw new Error("MboxProcessor.toJson: fsAPI is required for vault-scoped output operations");
    }
    if (!streamOutput) {
      await this.fsApi.writeFile(outputPath, toText());
      return undefined;
    }
    const writer = await createJsonStreamWriter(outputPath, this.fsApi, prettyPrint);
    for (const message of messages) await writer.writeItem(message);
    await writer.close();
    return undefined;
  }

  /**
   * The same source must answer both questions: a path known to fsApi need not exist for Node, and
   * the other way round.
   */
  async #openArchive(path: string): Promise<Readable> {
    const exists = this.fsApi ? await this.fsApi.exists(path) : await pathExists(path);
    if (!exists) throw new Error(`File not found: ${path}`);
    return this.fsApi ? this.fsApi.createReadStream(path) : createReadStream(path);
  }

  async #convertInto(
    writer: JsonStreamWriter | undefined,
    input: Readable,
    onProgress?: ProgressCallback<EmailMessage | FailedMessage>,
  ) {
    let count = 0;
    try {
      return await this.#convertAll(input, {
        take: async (email) => {
          await writer?.writeItem(email);
          onProgress?.(++count, email);
        },
        refuse: async (message, number, error) => {
          const failed = describeFailure(message, number, error);
          await writer?.writeItem({ ...failed, size: message.content.length, to: [], hasAttachments: false });
          onProgress?.(count, failed);
        },
      });
    } catch (error) {
      // An error while closing is dropped, so that the one which ended the batch reaches the
      // caller.
      await writer?.close().catch(() => {});
      throw error;
    }
  }

  async #convertAll(input: Readable, { take, refuse }: BatchSteps) {
    const startedAt = performance.now();
    const totals = { messageCount: 0, totalSize: 0, errorCount: 0 };
    let number = 0;
    try {
      for await (const message of mboxReaderGenerator(input, { gz: this.config.gzipped })) {
        // Checked before counting: with a limit of 3, the fourth message is read from the archive
        // and then dropped.
        if (number >= this.config.maxMessages) break;
        number += 1;
        totals.totalSize += message.content.length;
        // The handler returns nothing, so a failed message leaves `email` undefined and is skipped
        // below. An error thrown by `refuse` itself isn't caught here and ends the batch.
        const email = await this.convertMessage(message).catch(async (error) => {
          totals.errorCount += 1;
          console.error(`Error processing message #${number}:`, error);
          await refuse?.(message, number, error);
        });
        if (!email) continue;
        totals.messageCount += 1;
        await take(email);
      }
    } catch (error) {
      throw new Error(`Error processing mbox file: ${messageOf(error)}`, { cause: error });
    }
    return { ...totals, processingTime: (performance.now() - startedAt) / 1000 };
  }
}

/**
 * Builds on the raw headers, each with a fallback because it may be absent. The id comes from the
 * position in the archive, failed messages included: if the third message fails, it is "error-3".
 */
function describeFailure({ headers }: MboxMessage, number: number, error: unknown): FailedMessage {
  const first = (name: string) => headers.get(name)?.[0];
  return {
    id: `error-${number}`,
    error: messageOf(error),
    date: first("date") ?? null,
    subject: first("subject") ?? "Error processing message",
    from: first("from") ?? "",
    attachments: [],
  };
}
