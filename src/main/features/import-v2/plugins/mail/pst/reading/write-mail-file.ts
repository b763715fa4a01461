import { createHash } from "node:crypto";
import libmime from "libmime";
import { BodyResolver } from "../bodies/body-resolver.ts";
import { readBodies, splitAddressList, subjectOf } from "./parse-item.ts";
import type { PstItem } from "./pst-archive.ts";

const LINE_END = "\r\n";
const ENCODED_WORD_LENGTH = 52;
/** Outlook shows an address in quotation marks, or in parentheses behind a name. */
const RECIPIENT = /^(?:(.+) )?['(<]?([^\s'"()<>@]+@[^\s'"()<>@]+)['>)]?$/;

/** Makes a file that every mail program opens. The same item always gives the same bytes. */
export function writeMailFile(item: PstItem): Buffer {
  const parts = [describeBody(item), ...describeAttachments(item)];
  const boundary = `=_${createHash("sha256").update(parts.join("")).digest("hex").slice(0, 32)}`;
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
  const isPlain = /^[\x20-\x7E]*$/.test(name);
  const written = isPlain
    ? `"${name.replace(/["\\]/g, "\\$&")}"`
    : libmime.encodeWord(name, "Q", ENCODED_WORD_LENGTH);
  return `${written} <${address}>`;
}

function describeBody(item: PstItem): string {
  const { content, format } = new BodyResolver().resolveBody(readBodies(item));
  const type = format === "html" ? "text/html" : "text/plain";
  return encodePart([`Content-Type: ${type}; charset=utf-8`], Buffer.from(format === "empty" ? "" : content));
}

function describeAttachments(item: PstItem): string[] {
  return Array.from({ length: item.attachmentCount }, (_, index) => {
    const { name, mimeType, read } = item.attachment(index);
    const params = { filename: name || `attachment-${index + 1}.bin` };
    const headers = [
      `Content-Type: ${mimeType || "application/octet-stream"}`,
      `Content-Disposition: ${libmime.buildHeaderValue({ value: "attachment", params })}`,
    ];
    return encodePart(headers, read() ?? Buffer.alloc(0));
  });
}

function encodePart(headers: readonly string[], content: Buffer): string {
  const lines = content.toString("base64").match(/.{1,76}/g) ?? [];
  return [...headers, "Content-Transfer-Encoding: base64", "", ...lines].join(LINE_END);
}
