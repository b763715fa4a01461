import { isUtf8 } from "node:buffer";
import { decodeText } from "../../../../../../shared/decode-text.ts";

export type HeaderFields = ReadonlyMap<string, string>;

/** One part of a mail. Its content is still encoded, with one character for each byte. */
export interface MimePart {
  /** In lower case, without what follows it. */
  readonly mimeType: string;
  readonly disposition: string;
  readonly content: string;
  /** Whether it is no text. */
  readonly isBinary: boolean;
  readonly contentType: string;
  readonly contentTransferEncoding: string;
}

/** A mail as a whole, or a part that has parts itself. */
type Multipart = Pick<MimePart, "contentType"> & { readonly body: string };

/** Each level is read once more, so that a mail of nothing but levels would take hours. */
const MAX_LEVELS = 10;

/** A line that begins with a blank goes on with the field above it. */
export function readHeaderFields(lines: readonly string[]): Map<string, string> {
  const fields = new Map<string, string[]>();
  let last: string[] | undefined;
  for (const line of lines) {
    const colon = line.indexOf(":");
    if (/^[ \t]/.test(line)) last?.push(line.trim());
    else if (colon > 0) {
      last = [line.slice(colon + 1).trim()];
      fields.set(line.slice(0, colon).trim().toLowerCase(), last);
    }
  }
  return new Map(Array.from(fields, ([name, pieces]) => [name, pieces.join(" ")]));
}

/** Those directly below. None for what is one body. */
export function readParts({ contentType, body }: Multipart): MimePart[] {
  if (!contentType.toLowerCase().startsWith("multipart/")) return [];
  const [, quoted, bare] = /boundary\s*=\s*(?:"([^"]+)"|([^\s";]+))/i.exec(contentType) ?? [];
  const boundary = quoted ?? bare;
  return boundary === undefined ? [] : splitMultipartBody(body, boundary);
}

export function splitMultipartBody(body: string, boundary: string): MimePart[] {
  const delimiter = `--${boundary}`;
  const parts: MimePart[] = [];
  let lines: string[] | undefined;
  for (const line of body.split("\n")) {
    const mark = line.startsWith(delimiter) ? line.trimEnd() : "";
    if (mark !== delimiter && mark !== `${delimiter}--`) {
      lines?.push(line);
      continue;
    }
    if (lines) parts.push(readPart(lines));
    if (mark !== delimiter) break;
    lines = [];
  }
  return parts;
}

function readPart(lines: readonly string[]): MimePart {
  const empty = lines.findIndex((line) => line.trim() === "");
  const headerEnd = empty === -1 ? lines.length : empty;
  return finishMimePart(readHeaderFields(lines.slice(0, headerEnd)), lines.slice(headerEnd + 1));
}

export function finishMimePart(headers: HeaderFields, lines: readonly string[]): MimePart {
  const contentType = headers.get("content-type") ?? "";
  const mimeType = mimeTypeOf(contentType);
  const lastLine = lines.findLastIndex((line) => line.trim() !== "");
  return {
    mimeType,
    disposition: (headers.get("content-disposition") ?? "").toLowerCase(),
    content: lines.slice(0, lastLine + 1).join("\n"),
    isBinary: isBinaryType(mimeType),
    contentType,
    contentTransferEncoding: headers.get("content-transfer-encoding") ?? "",
  };
}

const mimeTypeOf = (contentType: string): string => contentType.toLowerCase().split(";", 1)[0]!.trim();

const isBinaryType = (mimeType: string): boolean =>
  mimeType !== "" && !/^(?:text|multipart|message)\//.test(mimeType);

/** Whether a mail is nothing but a file, such as a scan. */
export const isFileAlone = ({ contentType }: Pick<MimePart, "contentType">): boolean =>
  isBinaryType(mimeTypeOf(contentType));

export const isAttached = ({ disposition }: MimePart): boolean => disposition.startsWith("attachment");

/** Also pictures that a mail shows, and what lies in parts of parts. What a mail holds twice is stored once. */
export function listAttachments(mail: Multipart): MimePart[] {
  const attachments: MimePart[][] = [];
  let parts = readParts(mail);
  for (let level = 0; level < MAX_LEVELS && parts.length > 0; level += 1) {
    attachments.push(parts.filter((part) => part.isBinary || isAttached(part)));
    parts = parts.flatMap((part) => readParts({ ...part, body: part.content }));
  }
  return [...new Map(attachments.flat().map((part) => [part.content, part])).values()];
}

/** The text that a body or a part stands for. */
export function decodeMailText(
  content: string,
  { contentType, contentTransferEncoding }: Pick<MimePart, "contentType" | "contentTransferEncoding">,
): string {
  const bytes = decodeTransfer(content, contentTransferEncoding.trim().toLowerCase());
  const [, charset] = /charset\s*=\s*"?([^\s";]+)/i.exec(contentType) ?? [];
  // Many programs write UTF-8 whatever they say.
  const isPlainlyUtf8 = bytes.some((byte) => byte > 0x7f) && isUtf8(bytes);
  if (charset === undefined || isPlainlyUtf8) return decodeText(bytes);
  try {
    return new TextDecoder(charset).decode(bytes);
  } catch {
    return decodeText(bytes);
  }
}

function decodeTransfer(content: string, encoding: string): Buffer {
  if (encoding === "base64") return Buffer.from(content, "base64");
  if (encoding !== "quoted-printable") return Buffer.from(content, "latin1");
  const decoded = content
    .replace(/=[ \t]*\r?\n/g, "")
    .replace(/=([\da-f]{2})/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)));
  return Buffer.from(decoded, "latin1");
}
