import { readHeaderFields } from "./mime-parts.ts";

/** Fields of the header are as written, and empty where they are missing. */
export interface MboxMessage {
  readonly from: string;
  readonly to: string;
  readonly subject: string;
  readonly date: string;
  readonly contentType: string;
  readonly contentTransferEncoding: string;
  readonly messageId: string;
  /** As Thunderbird marks messages. */
  readonly status: string;
  /** When it came into the archive, in milliseconds. */
  readonly arrived: number | undefined;
  readonly body: string;
}

const SEPARATOR = "From ";
const LOOKAHEAD_CHARS = 2000;
const TIME_OF_DAY = /\d:\d\d/;
const NAMED_ZONE = /[+-]\d{2}:?\d{2}\b|\b(?:UTC|GMT|Z|[ECMP][SD]T)\b/i;
/** The beginning of a link looks much like one. */
const HEADER_FIELD = /^[!-9;-~]+[ \t]*:(?!\/\/)/;

/** The lines of each message, of which the first separates it from the one before. */
export function* splitMboxMessages(archive: string): Generator<string[]> {
  let start = -1;
  let at = archive.startsWith(SEPARATOR) ? 0 : findSeparator(archive, 0);
  for (; at !== -1; at = findSeparator(archive, at)) {
    if (start !== -1 && !opensMessage(archive, at)) continue;
    if (start !== -1) yield archive.slice(start, at).split("\n");
    start = at;
  }
  if (start !== -1) yield archive.slice(start).split("\n");
}

function findSeparator(archive: string, after: number): number {
  const lineEnd = archive.indexOf(`\n${SEPARATOR}`, after);
  return lineEnd === -1 ? -1 : lineEnd + 1;
}

/** Not every program escapes sentences that begin with "From". */
function opensMessage(archive: string, at: number): boolean {
  const [line = "", next = ""] = archive.slice(at, at + LOOKAHEAD_CHARS).split("\n", 2);
  return HEADER_FIELD.test(next) || (TIME_OF_DAY.test(line) && readArrivalTime(line) !== undefined);
}

/** "From ann@example.org Wed Jul  1 13:17:17 1998", in UTC unless it names a zone. */
function readArrivalTime(separator: string): number | undefined {
  const date = separator.trim().split(/\s+/).slice(2).join(" ");
  const time = Date.parse(NAMED_ZONE.test(date) ? date : `${date} +00:00`);
  return Number.isNaN(time) ? undefined : time;
}

export function parseMboxMessageLines([separator = "", ...lines]: readonly string[]): MboxMessage {
  const empty = lines.findIndex((line) => line.trim() === "");
  const headerEnd = empty === -1 ? lines.length : empty;
  const headers = readHeaderFields(lines.slice(0, headerEnd));
  const fieldOf = (name: string) => headers.get(name) ?? "";
  return {
    from: fieldOf("from"),
    to: fieldOf("to"),
    subject: fieldOf("subject"),
    date: fieldOf("date"),
    contentType: fieldOf("content-type"),
    contentTransferEncoding: fieldOf("content-transfer-encoding"),
    messageId: fieldOf("message-id"),
    status: fieldOf("x-mozilla-status"),
    arrived: readArrivalTime(separator),
    body: lines.slice(headerEnd + 1).join("\n"),
  };
}
