import type { MboxMessage } from "../reading/mbox-message.ts";
import { dateMessage } from "./date-message.ts";
import { decodeAllHeaders, splitWords } from "./decode-headers.ts";
import type { EmailMessage } from "./email-message.ts";

const LOCAL_DOMAIN = "kestrune.invalid";

/** What remains of a message that is too damaged to be read: its header. `position` counts from 0. */
export function createParseFailureEmail(
  message: MboxMessage,
  position: number,
  error: unknown,
): EmailMessage {
  const { returnPath, content, flags, labels, sourceByteRange } = message;
  const headers = decodeAllHeaders(message.headers);
  const first = (name: string) => headers.get(name)?.[0];
  const substitute = `mbox-parse-failure-${sourceByteRange.globalOrdinal}`;
  const messageId = first("message-id") ?? `<${substitute}@${LOCAL_DOMAIN}>`;
  return {
    id: messageId.replace(/[<>]/g, "").trim() || substitute,
    date: dateMessage(message),
    from: first("from") ?? returnPath,
    to: [],
    cc: [],
    bcc: [],
    subject: first("subject") ?? `Unparseable email ${position + 1}`,
    contentType: first("content-type") ?? "message/rfc822",
    textContent: null,
    htmlContent: null,
    size: content.length,
    flags,
    labels,
    headers: Object.fromEntries(headers),
    hasAttachments: false,
    attachments: [],
    returnPath,
    messageId,
    inReplyTo: first("in-reply-to") ?? null,
    references: splitWords(first("references")),
    sourceByteRange,
    parseWarnings: [`MIME_PARSE_FAILED:${error instanceof Error ? error.name || "Error" : "UnknownError"}`],
  };
}
