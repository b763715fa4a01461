import { readObject } from "./read-object.ts";

/** Where an answer stands on what was found, as its number among the results of a search. */
export interface ChatgptCitation {
  readonly turnIndex: number;
  /** Among the results of the search, from 0. */
  readonly searchIndex: number;
  readonly citationKey: string;
}

/** What an answer names, such as a person or a product. */
export interface ChatgptEntity {
  readonly category: string;
  readonly name: string;
  readonly index?: number;
}

/** What ChatGPT has something shown for, in words and otherwise. */
export interface ShownSpan {
  readonly words: string;
  readonly url: string | undefined;
  readonly citations: ChatgptCitation[];
}

const QUOTED = /"(?:[^"\\\n]|\\.)*"|'[^'\n]*'/.source;
/** A category and a name, and mostly a number or what the name stands for. */
const ENTITY = String.raw`\[\s*(${QUOTED})\s*,\s*(${QUOTED})\s*(?:,\s*(\d+)\s*(?=\]))?`;
export const MARKED_ENTITY = new RegExp(
  String.raw`\uE200entity\uE202\s*${ENTITY}[^\uE200\uE201]*\uE201`,
  "g",
);
export const BARE_ENTITY = new RegExp(String.raw`entity${ENTITY}(?:,(?:${QUOTED}|[^\]"'\n])*)?\]`, "g");

export const MARKED_CITATIONS = /\uE200cite\uE202([^\uE200\uE201]*)\uE201/g;
export const BARE_CITATIONS = /cite((?:turn\d+search\d+)+)/g;
/** Of older texts and of long reports: a page by its number, and mostly the lines in it. */
export const NUMBERED_PAGE = /【((\d+)†(?:source|L\d+(?:-L\d+)?))】/g;
/** A file that was searched, by the number of the search and its own, and mostly by its name. */
export const SEARCHED_FILE = /【((\d+):(\d+)†([^【】\n]+))】/g;
const NO_FILE_NAME = /^(?:source|L\d[\dL-]*)$/;

/** Entities and citations have forms of their own. */
const OTHER_SPAN = /\uE200(?!entity\uE202|cite\uE202)\w+\uE202([^\uE200\uE201]*)\uE201/g;
/** An answer was interrupted in the middle of it. */
const CUT_SPAN = /\uE200[^\uE201\s]*$/g;
/** Around words that a source confirms. */
const LOOSE_MARKS = /[\uE203-\uE206]/g;

/** The assistant remembers it from another conversation. */
const REMEMBERED = / ?(?:\uE200memcite[^\uE200\uE201]*\uE201|\bmemcite\b)/g;

const SEPARATOR = "\uE202";
const MARKUP_CHARACTERS = /[\uE200-\uE202]/g;
/** Of a search, or of another way to the web, such as "turn0news3". */
const CITATION = /turn(\d+)[a-z]+(\d+)/g;
/** Other references stand for something that is shown, such as a picture or the weather. */
const REFERENCE_TO_SOURCE = /turn\d+(?:search|news|view|fetch|file|academia|reddit|youtube|video)\d+/g;
const LINES_OF_FILE = /^L\d+(?:-L?\d+)?$/;
const WEB_ADDRESS = /^https?:\/\/\S+$/;
const MAY_HAVE_SIGNS = /[\uE200-\uE206†]|entity\[|citeturn|memcite/;

/** The text of a message in markdown, with the words and numbers that a reader sees in the place of ChatGPT's own signs. */
export function withoutChatgptSigns(text: string): string {
  if (!MAY_HAVE_SIGNS.test(text)) return text;
  const cite = (sign: string, references: string) => writeCitations(parseCitations(references)) || sign;
  const name = (sign: string, ...parts: EntityParts) => readEntity(...parts)?.name ?? sign;
  const named = text
    .replace(MARKED_ENTITY, name)
    .replace(BARE_ENTITY, name)
    .replace(MARKED_CITATIONS, cite)
    .replace(BARE_CITATIONS, cite)
    .replace(NUMBERED_PAGE, "[$2]")
    .replace(
      SEARCHED_FILE,
      (_, _key, _search, result: string, file: string) => `[${nameSearchedFile(file) ?? Number(result) + 1}]`,
    );
  return writeShownSpans(
    named,
    ({ words, url = "", citations }) => (words || url) + writeCitations(citations),
  );
}

type EntityParts = [category: string, name: string, index?: string];

/** From the groups of its pattern. Nothing without a name. */
export function readEntity(...[category, name, index]: EntityParts): ChatgptEntity | undefined {
  const [kind, words] = [category, name].map((quoted) => unquote(quoted).trim());
  if (!kind || !words) return undefined;
  return { category: kind, name: words, ...(index && { index: Number(index) }) };
}

/** The list is JSON, unless the quotes are single. */
const unquote = (quoted: string): string => String(parseOr(quoted, quoted.slice(1, -1)));

function parseOr(json: string, otherwise: string): unknown {
  try {
    return JSON.parse(json);
  } catch {
    return otherwise;
  }
}

export function parseCitations(references: string): ChatgptCitation[] {
  return Array.from(
    references.replace(MARKUP_CHARACTERS, "").matchAll(CITATION),
    ([citationKey, turn = "", search = ""]) => ({
      turnIndex: Number.parseInt(turn, 10),
      searchIndex: Number.parseInt(search, 10),
      citationKey,
    }),
  );
}

/** "[1, 3]"; empty without any. */
export const writeCitations = (citations: readonly ChatgptCitation[]): string =>
  citations.length > 0 ? `[${citations.map(({ searchIndex }) => searchIndex + 1).join(", ")}]` : "";

/** Undefined where only the lines are told. */
export const nameSearchedFile = (name: string): string | undefined =>
  NO_FILE_NAME.test(name) ? undefined : name;

/** The text with that in place of lists of news, links, products, formulas and whatever else the service knows to show. */
export const writeShownSpans = (text: string, write: (span: ShownSpan) => string): string =>
  text
    .replace(REMEMBERED, "")
    .replace(OTHER_SPAN, (_, body: string) => write(readShownSpan(body)))
    .replace(CUT_SPAN, "")
    .replace(LOOSE_MARKS, "");

function readShownSpan(body: string): ShownSpan {
  const fields = body.split(SEPARATOR).map((field) => field.trim());
  return {
    words: fields.map(readField).filter(Boolean).join(", "),
    url: fields.find((field) => WEB_ADDRESS.test(field)),
    citations: (body.match(REFERENCE_TO_SOURCE) ?? []).flatMap(parseCitations),
  };
}

function readField(field: string): string {
  if (LINES_OF_FILE.test(field)) return "";
  return readObject(/^[[{]/.test(field) ? parseOr(field, field) : field);
}
