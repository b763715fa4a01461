import PostalMime, { type Attachment } from "postal-mime";
import { findTextFiles, isMostlyTyped, lacksParts } from "./mime-tree.ts";
import { denyUtf8, findCharsets, repairCharset } from "./repair-charset.ts";
import { findBody, repairHeader } from "./repair-header.ts";
import { extractUuencodedFiles } from "./uuencoded-files.ts";
import { extractWinmailFiles } from "./winmail-files.ts";

export interface MimeFile {
  readonly filename: string | null;
  readonly mimeType: string;
  readonly content: Buffer;
  readonly contentId?: string | undefined;
}

export interface MimeContent {
  readonly text: string | undefined;
  readonly html: string | undefined;
  readonly files: readonly MimeFile[];
}

/** A newsletter may bring its page once more, for mail programs that run what is in it. */
const PAGE_THAT_RUNS = "text/x-amp-html";

/** Text from old computers has carriage returns alone. */
const LINE_END = /\r{1,2}\n|\r/g;

/** The bodies and files of a message. Fails when it is too damaged, or made to exhaust whoever reads it. */
export async function readMime(message: Buffer): Promise<MimeContent> {
  const parser = new PostalMime();
  const { text, html, attachments } = await parser.parse(repairHeader(message));
  if (lacksParts(parser)) return readMime(message.subarray(findBody(message)));
  const misread = denyUtf8(message, text, html);
  if (misread) return readMime(misread);
  const charsets = findCharsets(message);
  const files = attachments.filter(({ filename, mimeType }) => filename || mimeType !== PAGE_THAT_RUNS);
  const plain = extractUuencodedFiles(repairCharset(text, charsets) ?? "");
  return {
    text: plain.text.replace(LINE_END, "\n"),
    html: isMostlyTyped(parser) ? undefined : repairCharset(html, charsets),
    files: [...files.map(toFile).flatMap(unpack), ...findTextFiles(parser), ...plain.files],
  };
}

function toFile({ filename, mimeType, content, contentId }: Attachment): MimeFile {
  const bytes =
    content instanceof Uint8Array
      ? Buffer.from(content.buffer, content.byteOffset, content.byteLength)
      : Buffer.from(content as ArrayBuffer);
  return { filename, mimeType: mimeType || "application/octet-stream", content: bytes, contentId };
}

/** What holds files in a form that only old programs read. */
function unpack(file: MimeFile): MimeFile[] {
  const { filename, mimeType, content } = file;
  if (/^application\/(?:vnd\.)?ms-tnef$/.test(mimeType) || filename?.toLowerCase() === "winmail.dat") {
    return [file, ...extractWinmailFiles(content)];
  }
  if (!content.subarray(0, 6).equals(Buffer.from("begin ")) || /\.uue?$/i.test(filename ?? "")) return [file];
  const [decoded, ...others] = extractUuencodedFiles(content.toString("latin1")).files;
  return decoded && others.length === 0 ? [{ ...file, content: decoded.content }] : [file];
}
