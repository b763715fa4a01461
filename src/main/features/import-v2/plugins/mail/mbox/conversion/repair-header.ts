const LINE_FEED = 0x0a;
const FIELD = /^[!-9;-~]+[ \t]*:/;
const KNOWN_FIELD =
  /^(?:content-[a-z-]+|mime-version|subject|from|to|cc|date|message-id|received|return-path|reply-to|references|x-[!-9;-~]+)[ \t]*:/i;
const TYPE_FIELD =
  /^(content-type[ \t]*:[ \t]*)([\w.+-]+)(?:[ \t]*\/[ \t]*([\w.+-]+))?[ \t]*(?:[,;]|(?<=[ \t])(?=\w)|$)/i;
/** What programs have called their plain text. */
const ODD_TEXT = /^(?:[^/]+|plain\/text|text\/(?:ascii|enriched|richtext|x?-?unknown))$/i;

/** Where the body of a message begins, with the line feed that ends its header. */
export function findBody(message: Buffer): number {
  if (message[0] === LINE_FEED) return 0;
  const headerEnd = message.indexOf("\n\n");
  return headerEnd === -1 ? message.length : headerEnd + 1;
}

/**
 * Removes from the header what is no field of it: a separator from another archive, or a line that lost its indentation.
 * The parser would take everything from there on for text, with all attachments.
 */
export function repairHeader(message: Buffer): Buffer {
  if (message[0] === LINE_FEED) return message;
  const lines = message.toString("latin1", 0, findBody(message)).split("\n");
  // What follows the last of these is text, without the blank line that should come before it.
  const header = lines.slice(0, lines.findLastIndex((line) => KNOWN_FIELD.test(line)) + 1);
  if (header.length === 0 && !FIELD.test(lines[0]!)) return Buffer.concat([Buffer.of(LINE_FEED), message]);
  const written = toLines(header);
  const repaired = toLines(keepFields(header).map(repairType));
  if (repaired === written) return message;
  return Buffer.concat([Buffer.from(repaired, "latin1"), message.subarray(written.length)]);
}

function keepFields(lines: readonly string[]): string[] {
  let isKept = false;
  return lines.filter((line) => {
    const continuesField = /^[ \t]/.test(line);
    if (!continuesField) isKept = FIELD.test(line);
    return isKept;
  });
}

/** The parser takes a type that it doesn't understand for that of a file, even if it merely lacks its semicolon. */
function repairType(line: string): string {
  return line.replace(TYPE_FIELD, (written, field: string, kind: string, subtype?: string) => {
    const type = subtype ? `${kind}/${subtype}` : kind;
    const repaired = field + (ODD_TEXT.test(type) ? "text/plain" : type);
    return [repaired, `${repaired};`].includes(written) ? written : `${repaired};`;
  });
}

const toLines = (lines: readonly string[]): string => lines.map((line) => `${line}\n`).join("");
