import { existsSync } from "node:fs";
import { chunksOf } from "../../../../../libs/chunks-of.ts";
import { messageOf } from "../../../../../libs/message-of.ts";
import type { AttachmentRow, ChatMessage } from "../messages-rows.ts";
import { executeChunk, type HelperProgram } from "./execute-chunk.ts";
import type { AttributedBodyInput, AttributedBodyResult } from "./helpers/decode-attributed-body.ts";
import type { KeyedArchiveInput, KeyedArchiveResult } from "./helpers/decode-keyed-archive.ts";
import { type EditHistory, parseSummaryInfo, type SummaryInfo } from "./summary-info.ts";

export interface IMessageEnrichment {
  attributedBody?: AttributedBodyResult;
  summaryInfo?: SummaryInfo;
  editHistory?: EditHistory;
}

export interface IMessageEnrichmentStats {
  messagesProcessed: number;
  attachmentsProcessed: number;
  attributedBodyParsed: number;
  nskeyedarchiverParsed: number;
  summaryInfoParsed: number;
  errors: string[];
}

export type EnrichmentPhase =
  | "parsing-attributed-body"
  | "parsing-nskeyedarchiver"
  | "enriching-messages"
  | "enriching-attachments"
  | "parsing-summary-info"
  | "enrichment-complete";

export interface EnrichmentOptions {
  /** The paths of the helper programs. What a missing one would decode is left out. */
  readonly attributedBody: string;
  readonly nskeyedarchiver: string;
  /** For the files that are exchanged with them. */
  readonly exchangeFolder: string;
  readonly attributedBodyChunkSize?: number;
  readonly nskeyedarchiverChunkSize?: number;
  readonly onProgress?: (phase: EnrichmentPhase, done: number, total: number) => void;
}

const DEFAULT_CHUNK_SIZE = 500;
const RECORDS_BETWEEN_PROGRESS = 100;

export const createEnrichmentStats = (): IMessageEnrichmentStats => ({
  messagesProcessed: 0,
  attachmentsProcessed: 0,
  attributedBodyParsed: 0,
  nskeyedarchiverParsed: 0,
  summaryInfoParsed: 0,
  errors: [],
});

/** Reads what the rows hold in archives: most texts, the history of edited messages, and facts about attachments. */
export async function enrichAllData(
  messages: readonly ChatMessage[],
  attachments: readonly AttachmentRow[],
  options: EnrichmentOptions,
) {
  const { exchangeFolder, onProgress = () => {} } = options;
  const stats = createEnrichmentStats();
  const bodies = await decodeAll<AttributedBodyInput, AttributedBodyResult>({
    program: { path: options.attributedBody, exchangeFolder },
    name: "AttributedBody",
    errors: stats.errors,
    prepareInputs: () => prepareAttributedBodyInputs(messages),
    chunkSize: options.attributedBodyChunkSize,
    isDecoded: ({ plainText }) => Boolean(plainText),
    report: (done, total = messages.length) => onProgress("parsing-attributed-body", done, total),
  });
  stats.attributedBodyParsed = bodies.size;
  const archives = await decodeAll<KeyedArchiveInput, KeyedArchiveResult>({
    program: { path: options.nskeyedarchiver, exchangeFolder },
    name: "NSKeyedArchiver",
    errors: stats.errors,
    prepareInputs: () => prepareNSKeyedArchiverInputs(attachments),
    chunkSize: options.nskeyedarchiverChunkSize,
    isDecoded: ({ error }) => !error,
    report: (done, total = attachments.length) => onProgress("parsing-nskeyedarchiver", done, total),
  });
  stats.nskeyedarchiverParsed = archives.size;

  const enrichedMessages = new Map<string, IMessageEnrichment>();
  const countMessage = counter(messages.length, (done, total) =>
    onProgress("enriching-messages", done, total),
  );
  for (const { guid, message_ROWID } of messages) {
    const attributedBody = bodies.get(message_ROWID);
    enrichedMessages.set(guid, attributedBody ? { attributedBody } : {});
    stats.messagesProcessed = countMessage();
  }
  const enrichedAttachments = new Map<string, Readonly<Record<string, unknown>>>();
  const countAttachment = counter(attachments.length, (done, total) =>
    onProgress("enriching-attachments", done, total),
  );
  for (const { guid, attachment_ROWID } of attachments) {
    enrichedAttachments.set(guid, archives.get(attachment_ROWID) ?? {});
    stats.attachmentsProcessed = countAttachment();
  }

  onProgress("parsing-summary-info", 0, messages.length);
  for (const { guid, message_summary_info } of messages) {
    const summaryInfo = message_summary_info && parseSummaryInfo(message_summary_info);
    if (!summaryInfo) continue;
    const { editHistory } = summaryInfo;
    Object.assign(enrichedMessages.get(guid)!, { summaryInfo, ...(editHistory && { editHistory }) });
    stats.summaryInfoParsed += 1;
  }
  onProgress("parsing-summary-info", messages.length, messages.length);
  onProgress("enrichment-complete", messages.length, messages.length);
  return { enrichedMessages, enrichedAttachments, stats };
}

interface Decoding<Input, Result> {
  readonly program: HelperProgram;
  /** What is decoded. */
  readonly name: string;
  readonly errors: string[];
  readonly prepareInputs: () => readonly Input[];
  readonly chunkSize: number | undefined;
  readonly isDecoded: (result: Result) => boolean;
  readonly report: (done: number, total?: number) => void;
}

/** What could be decoded, by the rows' numbers. */
async function decodeAll<Input extends object, Result extends { readonly rowid: number }>(
  decoding: Decoding<Input, Result>,
): Promise<Map<number, Result>> {
  const {
    program,
    name,
    errors,
    prepareInputs,
    chunkSize = DEFAULT_CHUNK_SIZE,
    isDecoded,
    report,
  } = decoding;
  if (!existsSync(program.path)) return new Map();
  report(0);
  try {
    const inputs = prepareInputs();
    const count = (results: readonly Result[]) => results.filter(isDecoded).length;
    const { items } = await processInChunks(inputs, chunkSize, program, count, report);
    const lostCount = inputs.length - items.length;
    if (lostCount > 0)
      errors.push(`${name} parsing failed: ${lostCount} of ${inputs.length} were not decoded`);
    return new Map(items.filter(isDecoded).map((item) => [item.rowid, item]));
  } catch (error) {
    errors.push(`${name} parsing failed: ${messageOf(error)}`);
    return new Map();
  }
}

export async function processInChunks<Result>(
  inputs: readonly object[],
  chunkSize: number,
  program: HelperProgram,
  countSuccesses: (results: readonly Result[]) => number,
  onChunk: (done: number, total: number) => void,
): Promise<{
  readonly successCount: number;
  readonly errorCount: number;
  readonly items: readonly Result[];
}> {
  const items: Result[] = [];
  let successCount = 0;
  let done = 0;
  for (const chunk of chunksOf(inputs, chunkSize)) {
    const results = await executeChunk<Result>(chunk, program);
    for (const result of results) items.push(result);
    successCount += countSuccesses(results);
    done += chunk.length;
    onChunk(done, inputs.length);
  }
  return { successCount, errorCount: inputs.length - successCount, items };
}

export function prepareAttributedBodyInputs(messages: readonly ChatMessage[]): AttributedBodyInput[] {
  return messages.flatMap(
    ({ message_ROWID, guid, attributedBody, text, is_from_me, date, handle_id, service }) =>
      attributedBody
        ? {
            rowid: message_ROWID,
            guid,
            attributedBody: attributedBody.toString("base64"),
            ...(text !== null && { text }),
            is_from_me: is_from_me ?? 0,
            ...(date !== null && { date }),
            handle_id,
            ...(service !== null && { service }),
          }
        : [],
  );
}

export function prepareNSKeyedArchiverInputs(attachments: readonly AttachmentRow[]): KeyedArchiveInput[] {
  return attachments.flatMap(({ attachment_ROWID, guid, filename, user_info }) =>
    user_info
      ? {
          rowid: attachment_ROWID,
          guid,
          ...(filename !== null && { filename }),
          type: "user_info" as const,
          data: user_info.toString("base64"),
        }
      : [],
  );
}

/** Counts records, and tells of every hundredth. */
function counter(total: number, report: (done: number, total: number) => void): () => number {
  let done = 0;
  report(0, total);
  return () => {
    done += 1;
    if (done % RECORDS_BETWEEN_PROGRESS === 0) report(done, total);
    return done;
  };
}
