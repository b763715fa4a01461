import type { Element } from "hast";

/** How Markdown begins and ends what the text of a mail doesn't say: links, and what is crossed out, raised or lowered. */
export type LeftOutFormat = "~~" | "<sup>" | "<sub>" | `[${string}`;

/**
 * The text of a mail goes without some formats. They are noted in it by characters that no such text holds, since control
 * characters are taken out before, until each paragraph gets its own.
 */
const BEGIN = "\u0001";
const SIGN_END = "\u0002";
const END = "\u0003";
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are the notes.
const NOTE = /\u0001([^\u0002]*)\u0002|\u0003/g;
// biome-ignore lint/suspicious/noControlCharactersInRegex: as above.
const NOTED_AS_A_WHOLE = /^((?:\u0001[^\u0002]*\u0002)+)([^\u0001\u0003]+)(\u0003+)$/;
/** For patterns that have to pass over notes. */
export const NOTES = String.raw`(?:\u0001[^\u0002]*\u0002|\u0003)*`;

/**
 * In characters, for all links of a mail together. One that nobody closed reaches to the end, and is written anew in each
 * paragraph.
 */
export const ROOM_OF_ADDRESSES = 4_000_000;

/** The sign of what only the text without formats has. */
export const REPLACED = "-";

const NONE: readonly LeftOutFormat[] = [];
const FORMATS_OF_TAGS = new Map<string, readonly LeftOutFormat[]>([
  ["s", ["~~"]],
  ["del", ["~~"]],
  ["strike", ["~~"]],
  ["sup", ["<sup>"]],
  ["sub", ["<sub>"]],
]);
const LINE_THROUGH = /text-decoration(?:-line)?\s*:[^;]*\bline-through\b/;
const OPENED_SCHEME = /^(?:https?|mailto):/i;
/** What would end the address, or mean something in a table or text around it. */
const SIGNS_IN_ADDRESS = /[\s()[\]<>|\\`]/g;
const BEGINS_CHARACTER_NAME = /&(?=#?[a-z\d]{1,31};)/gi;

export interface FormatNote {
  /** What is begun. At an end, there is none. */
  readonly sign: string | undefined;
  /** In the text without notes. */
  readonly at: number;
}

/** What the element does to the text in it, as far as only a note can tell. */
export function leftOutFormatsOf({ tagName, properties }: Element): readonly LeftOutFormat[] {
  const formats = FORMATS_OF_TAGS.get(tagName) ?? NONE;
  const { style } = properties;
  const isCrossedOut =
    typeof style === "string" && style.includes("line-through") && LINE_THROUGH.test(style);
  return isCrossedOut && !formats.includes("~~") ? [...formats, "~~"] : formats;
}

/** For an address that the window opens. Others could run something, or lead nowhere outside of the mail. */
export function linkTo(href: unknown): LeftOutFormat | undefined {
  if (typeof href !== "string") return undefined;
  const written = href.trim();
  // Some mails break long addresses into lines, which count for nothing.
  const address = /[\s\p{Cc}]/u.test(written) ? (URL.parse(written)?.href ?? "") : written;
  if (!OPENED_SCHEME.test(address)) return undefined;
  return `[${address.replace(SIGNS_IN_ADDRESS, encodeSign).replace(BEGINS_CHARACTER_NAME, "&amp;")}`;
}

const encodeSign = (sign: string): string =>
  `%${sign.charCodeAt(0).toString(16).toUpperCase().padStart(2, "0")}`;

/** Notes formats close to the words that have them. The last one lies around the others. */
export function noteFormats(markdown: string, formats: readonly LeftOutFormat[]): string {
  const words = markdown.trim();
  // Code begins and ends on lines of its own.
  if (words === "" || words.includes("```")) return markdown;
  const start = markdown.indexOf(words);
  let noted = words;
  for (const format of formats) {
    if (!isLinkedAnyhow(words, format)) noted = BEGIN + format + SIGN_END + noted + END;
  }
  return markdown.slice(0, start) + noted + markdown.slice(start + words.length);
}

/** An address in a text is a link by itself. */
function isLinkedAnyhow(words: string, format: LeftOutFormat): boolean {
  const address = format.slice(1);
  return (
    /[\p{L}\p{N}/]$/u.test(words) &&
    [words, `${words}/`, `mailto:${words}`, `http://${words}`, `http://${words}/`].includes(address)
  );
}

/** Puts marks into the formats that lie close around the words, since Markdown sees them best beside letters. */
export function markWithinNotes(noted: string, before: string, after: string): string {
  if (!noted.startsWith(BEGIN)) return before + noted + after;
  const [, begins = "", words = noted, ends = ""] = NOTED_AS_A_WHOLE.exec(noted) ?? [];
  return begins + before + words + after + ends;
}

/** To stand before the number of an item, which is "1." in the text of every mail. */
export const noteNumber = (number: string): string => BEGIN + number + SIGN_END;

/** For markdown that a format stands for. */
export const noteReplaced = (markdown: string): string => `${BEGIN}${REPLACED}${SIGN_END}${markdown}${END}`;

export const withoutNotes = (markdown: string): string =>
  markdown.includes(BEGIN) ? markdown.replace(NOTE, "") : markdown;

/** The notes in a text, in their order. */
export function listNotes(markdown: string): FormatNote[] {
  let noted = 0;
  return Array.from(markdown.matchAll(NOTE), ({ 0: note, 1: sign, index }) => {
    const at = index - noted;
    noted += note.length;
    return { sign, at };
  });
}
