import { decodeWords } from "postal-mime";

const FLAGS = [
  ["r", "\\Seen"],
  ["a", "\\Answered"],
  ["f", "\\Flagged"],
  ["t", "\\Draft"],
  ["d", "\\Deleted"],
] as const;
/** The same byte as a no-break space is part of many letters in UTF-8, so that one stays. */
const SPACES = /[\t\n\v\f\r ]+/g;

/** The header of a message, each field on one line. */
export function readHeaders(content: Buffer): Map<string, string[]> {
  const headers = new Map<string, string[]>();
  for (const line of unfoldLines(headerOf(content))) {
    const colon = line.indexOf(":");
    const name = line.slice(0, Math.max(colon, 0)).trim().toLowerCase();
    const value = line
      .slice(colon + 1)
      .replace(SPACES, " ")
      .replace(/^ | $/g, "");
    const values = headers.get(name);
    if (values) values.push(value);
    else headers.set(name, [value]);
  }
  return headers;
}

function headerOf(content: Buffer): string {
  if (content[0] === 0x0a) return "";
  const end = content.indexOf("\n\n");
  return content.toString("latin1", 0, end === -1 ? content.length : end);
}

function unfoldLines(header: string): string[] {
  if (!header) return [];
  const unfolded: string[][] = [];
  for (const line of header.split("\n")) {
    const field = unfolded.at(-1);
    if (field && /^\s/.test(line)) field.push(line);
    else unfolded.push([line]);
  }
  return unfolded.map((lines) => lines.join(""));
}

type Headers = ReadonlyMap<string, readonly string[]>;

/** What the mail program noted of a message. */
export function readFlags(headers: Headers): string[] {
  const statuses = [...(headers.get("status") ?? []), ...(headers.get("x-status") ?? [])];
  const flags = statuses.flatMap((status) => {
    const letters = status.toLowerCase();
    return FLAGS.filter(([letter]) => letters.includes(letter)).map(([, flag]) => flag);
  });
  return [...new Set(flags)];
}

/** One with a comma stands in quotes. */
const LABEL = /\s*"[^"]*"(?=\s*(?:,|$))|[^,]+/g;

/** Labels with commas are cut there. Two of them may end alike. */
export function readLabels(headers: Headers): string[] {
  const labels = (headers.get("x-gmail-labels") ?? []).flatMap(
    (value) => decodeWords(value).match(LABEL) ?? [],
  );
  return [...new Set(labels.map((label) => label.trim()))]
    .flatMap((label) => label.split(","))
    .map((piece) => piece.trim())
    .filter(Boolean);
}
