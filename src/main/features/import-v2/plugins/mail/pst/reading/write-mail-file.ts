/*
 * Writes one archive item as the bytes of a multipart mail. The body becomes the first part and
 * each readable attachment a further one, all in base64; the headers are then put before them.
 * Losses go to the caller's tellLoss while the rest is still written, so a damaged attachment or
 * body doesn't stop the file.
 */
import { createHash } from "node:crypto";
import libmime from "libmime";
import { BodyResolver } from "../bodies/body-resolver.ts";
import { readBodies, splitAddressList, subjectOf } from "./parse-item.ts";
import type { PstAttachment, PstItem, TellLoss } from "./pst-archive.ts";

const LINE_END = "\r\n";
const ENCODED_WORD_LENGTH = 52;
/** Outlook shows an address in quotation marks, or in parentheses behind a name. */
const RECIPIENT = /^(?:(.+) )?['(<]?([^\s'"()<>@]+@[^\s'"()<>@]+)['>)]?$/;

/**
 * Makes a file that every mail program opens. The same item always gives the same bytes. What can't be read of it is
 * told and left out.
 */
export function writeMailFile(item: PstItem, tellLoss: TellLoss): Buffer {
  const parts = [describeBody(item, tellLoss), ...describeAttachments(item, tellLoss)];
  // Taken from a hash of the parts instead of chance, which keeps the bytes equal from run to run.
  // Base64 has no "_", so "=_" can't occur in the encoded content.
  const boundary = `=_${createHash("sha256").update(parts.join("")).digest("hex").slice(0, 32)}`;
  // Date needs a numeric zone, so "Thu, 02 Jan 2020 03:04:05 GMT" ends in "+0000" instead.
  const headers = [
    ["From", describePerson(item.text("senderName"), item.text("senderEmail"))],
    ["To", describeRecipients(item.text("to"))],
    ["Cc", describeRecipients(item.text("cc"))],
    ["Subject", libmime.encodeWords(subjectOf(item), "Q", ENCODED_WORD_LENGTH)],
    ["Date", (item.time("submission") ?? item.time("creation"))?.toUTCString().replace("GMT", "+0000")],
    ["Message-ID", item.text("internetMessageId")],
    ["MIME-Version", "1.0"],
    ["Content-Type", `multipart/mixed; boundary="${boundary}"`],
  ];
  // Headers without a value are dropped. Control characters become a space before folding, as a
  // line break inside a value would start a new header; afterwards the same step would undo the
  // folds. The empty line ends the headers.
  const lines = [
    ...headers
      .filter(([, value]) => value)
      .map(([name, value]) => libmime.foldLines(`${name}: ${value?.replace(/\p{Cc}+/gu, " ")}`)),
    "",
    ...parts.flatMap((part) => [`--${boundary}`, part]),
    `--${boundary}--`,
    "",
  ];
  return Buffer.from(lines.join(LINE_END));
}

/** The archive knows those of an attached mail by the names that Outlook shows. */
function describeRecipients(names: string): string {
  return splitAddressList(names)
    .map((recipient) => {
      const [, name = "", address] = RECIPIENT.exec(recipient) ?? [];
      return address ? describePerson(name, address) : describePerson(recipient, "");
    })
    .join(", ");
}

function describePerson(name: string, address: string): string {
  if (!name) return address;
  // Printable ASCII goes in quotes, with quotes and backslashes escaped, so that the comma in
  // "Lee, Bob" doesn't split the recipient. Other names become encoded words.
  const isPlain = /^[\x20-\x7E]*$/.test(name);
  const written = isPlain
    ? `"${name.replace(/["\\]/g, "\\$&")}"`
    : libmime.encodeWord(name, "Q", ENCODED_WORD_LENGTH);
  return `${written} <${address}>`;
}

function describeBody(item: PstItem, tellLoss: TellLoss): string {
  const bodies = readBodies(item);
  if (bodies.isIncomplete) tellLoss(new Error("The text of the attached mail can't be read"));
  const { content, format } = new BodyResolver().resolveBody(bodies);
  const type = format === "html" ? "text/html" : "text/plain";
  return encodePart([`Content-Type: ${type}; charset=utf-8`], Buffer.from(format === "empty" ? "" : content));
}

function describeAttachments(item: PstItem, tellLoss: TellLoss): string[] {
  const parts: string[] = [];
  for (let index = 0; index < item.attachmentCount; index++) {
    // Caught for each attachment, so one that fails costs no other.
    try {
      parts.push(describeAttachment(item.attachment(index), index, tellLoss));
    } catch (error) {
      tellLoss(error);
    }
  }
  return parts;
}

function describeAttachment(
  { name, mimeType, read }: PstAttachment,
  index: number,
  tellLoss: TellLoss,
): string {
  const params = { filename: name || `attachment-${index + 1}.bin` };
  const headers = [
    `Content-Type: ${mimeType || "application/octet-stream"}`,
    `Content-Disposition: ${libmime.buildHeaderValue({ value: "attachment", params })}`,
  ];
  // An attachment whose read gives nothing still appears by name, with no content; one that throws
  // is left out by the caller. read is called apart from its object, so it must not rely on
  // "this".
  return encodePart(headers, read(tellLoss) ?? Buffer.alloc(0));
}

function encodePart(headers: readonly string[], content: Buffer): string {
  // Mail limits base64 lines to 76 characters: 100 bytes make 136 characters, in lines of 76 and
  // 60. Empty content matches nothing and gives no lines.
  const lines = content.toString("base64").match(/.{1,76}/g) ?? [];
  return [...headers, "Content-Transfer-Encoding: base64", "", ...lines].join(LINE_END);
}
