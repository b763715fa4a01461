import { readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { decodeWords } from "postal-mime";
import { decodeText } from "../../../../../../shared/decode-text.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { dateMessage } from "../../../../features/import-v2/plugins/mail/mbox/conversion/date-message.ts";
import { isDeleted } from "../../../../features/import-v2/plugins/mail/mbox/reading/is-deleted.ts";
import { buildInventory } from "../build-inventory.ts";
import { type ElementCounts, sumCounts } from "../count-elements.ts";
import { digestText, FramedDigest } from "../digest-source.ts";
import { MAX_EAGER_BYTES, refuseAboveLimit } from "../eager-limit.ts";
import { sumFileSizes } from "../list-source-files.ts";
import type { SourceInventory, SourceRecord } from "../source-inventory.ts";
import { type FormatDetection, stampVersion } from "../version-stamp.ts";
import {
  decodeMailText,
  isAttached,
  isFileAlone,
  listAttachments,
  type MimePart,
  readParts,
} from "./mime-parts.ts";
import { readHtmlText } from "./read-html-text.ts";
import { type MboxMessage, parseMboxMessageLines, splitMboxMessages } from "./read-mbox-messages.ts";

export const MBOX_MAX_EAGER_BYTES = MAX_EAGER_BYTES;

/** Where Apple Mail puts the mails of a folder. */
const APPLE_MAIL_FILES = ["mbox", "mbox.mbox", "Messages.mbox"];
const BYTE_ORDER_MARK = Buffer.from("\uFEFF").toString("latin1");

const logger = OTelLoggerFactory.getLogger("kestrune.features.fidelity-analysis");

/** Reads an archive of mails, or those of a folder. */
export async function analyzeMboxSource(sourcePath: string, versionInput: unknown): Promise<SourceInventory> {
  const isFolder = statSync(sourcePath).isDirectory();
  const paths = isFolder ? listMboxFiles(sourcePath) : [sourcePath];
  const fileSize = sumFileSizes(paths);
  if (fileSize > MBOX_MAX_EAGER_BYTES) {
    const details = { fileCount: paths.length, fileSize, maxEagerBytes: MBOX_MAX_EAGER_BYTES };
    logger.warn("mbox input exceeds eager fidelity analysis limit", details);
  }
  refuseAboveLimit("mbox input", fileSize, MBOX_MAX_EAGER_BYTES);
  const files = paths.map(analyzeMboxFile);
  const records = files.flatMap((file) => file.records);
  const total = records.reduce((sum, { resourceCount }) => sum + resourceCount, 0);
  const totalBase64Chars = files.reduce((sum, { encodedChars }) => sum + encodedChars, 0);
  return buildInventory({
    pluginId: "mbox",
    filePath: sourcePath,
    fileSize,
    records,
    fileHash: isFolder ? digestFiles(paths, files) : files[0]!.digest,
    elementPatterns: {},
    resources: {
      total,
      byMimeType: sumCounts(files.map(({ byMimeType }) => byMimeType)),
      totalBase64Chars,
      estimatedBinaryBytes: Math.floor(totalBase64Chars * 0.75),
    },
    versionStamp: stampVersion(versionInput, detectFormat(isFolder)),
    componentInventory: { entries: records.length, attachments: total, links: 0 },
  });
}

function listMboxFiles(folder: string): string[] {
  const files = readdirSync(folder, { withFileTypes: true }).filter((entry) => entry.isFile());
  const names = files.map(({ name }) => name);
  const ofAppleMail = APPLE_MAIL_FILES.find((name) => names.includes(name));
  const archives = names.filter((name) => /\.mbox$/i.test(name)).sort();
  return (ofAppleMail ? [ofAppleMail] : archives).map((name) => join(folder, name));
}

type MboxFile = ReturnType<typeof analyzeMboxFile>;

function digestFiles(paths: readonly string[], files: readonly MboxFile[]): string {
  const digest = new FramedDigest();
  for (const [index, { digest: ofFile }] of files.entries()) digest.add(paths[index]!, ofFile);
  return digest.finish();
}

const detectFormat = (isFolder: boolean): FormatDetection => ({
  family: "mbox",
  version: isFolder ? "apple-directory" : "standard",
  confidence: 90,
});

export function analyzeMboxFile(path: string) {
  const { digest, archive } = readArchive(path);
  const records: SourceRecord[] = [];
  const byMimeType: ElementCounts[] = [];
  const known = new Set<string>();
  let encodedChars = 0;
  let index = -1;
  for (const lines of splitMboxMessages(archive)) {
    index += 1;
    const message = parseMboxMessageLines(lines);
    if (isDeleted(message.status)) continue;
    // Archives hold mails once for each folder that they are in.
    const identity = identifyMail(message);
    if (known.has(identity)) continue;
    known.add(identity);
    records.push(buildEmailRecord(message, index));
    for (const part of readParts(message)) {
      if (!part.isBinary || !isAttached(part)) continue;
      byMimeType.push({ [part.mimeType]: 1 });
      encodedChars += part.content.length;
    }
  }
  return { records, encodedChars, digest, byMimeType: sumCounts(byMimeType) };
}

/** With one character for each byte, so that each part can be read in its own encoding. */
function readArchive(path: string) {
  const bytes = readFileSync(path);
  const text = bytes.toString("latin1");
  const archive = text.startsWith(BYTE_ORDER_MARK) ? text.slice(BYTE_ORDER_MARK.length) : text;
  return { digest: digestText(bytes), archive };
}

const identifyMail = ({ messageId, arrived, date, from, to, subject, body }: MboxMessage): string =>
  digestText(JSON.stringify([messageId, arrived, date, from, to, subject, body.trimEnd()]));

export function buildEmailRecord(message: MboxMessage, index: number): SourceRecord {
  const _rawContent = extractMailBodyText(message);
  const created = findSentTime(message);
  const subject = decodeHeaderValue(message.subject);
  const to = decodeHeaderValue(message.to);
  return {
    id: `email-${index}`,
    title: subject.trim() || "Untitled Email",
    contentChars: _rawContent.length,
    timestamps: created === undefined ? {} : { created },
    tags: [],
    resourceCount: isFileAlone(message) ? 1 : listAttachments(message).length,
    elements: {},
    attributes: {
      _rawContent,
      subject,
      from: decodeHeaderValue(message.from),
      // "undisclosed-recipients:;" names nobody.
      to: to.includes("@") ? to : "",
    },
  };
}

function findSentTime({ arrived, date }: MboxMessage): number | undefined {
  const time = arrived === undefined ? undefined : new Date(arrived);
  const sent = dateMessage({ time, headers: new Map([["date", [date]]]) });
  return sent === null ? undefined : Date.parse(sent);
}

const decodeHeaderValue = (value: string): string => decodeWords(decodeText(Buffer.from(value, "latin1")));

/** Of a mail that says the same in two forms, the one that is shown. */
export function extractMailBodyText(message: MboxMessage): string {
  const { contentType, body } = message;
  if (isFileAlone(message)) return "";
  const parts = readParts(message);
  if (parts.length === 0) return readBody(body, message);
  const kinds = ["text/plain", "text/html"];
  if (/^multipart\/alternative/i.test(contentType)) kinds.reverse();
  const shown = kinds
    .map((kind) => parts.find((part) => part.mimeType === kind && !isAttached(part)))
    .find((part) => part !== undefined);
  return shown ? readBody(shown.content, shown) : "";
}

function readBody(content: string, form: Pick<MimePart, "contentType" | "contentTransferEncoding">): string {
  const text = decodeMailText(content, form);
  return (/^\s*text\/html/i.test(form.contentType) ? readHtmlText(text) : text).trim();
}
