/** Where an answer stands on what was found, as its number among the results of a search. */
export interface ChatgptCitation {
  readonly turnIndex: number;
  /** Among the results of the search, from 0. */
  readonly searchIndex: number;
  readonly citationKey: string;
}

/** What ChatGPT has something shown for, in words and otherwise. */
interface ShownSpan {
  readonly words: string;
  readonly url: string | undefined;
  readonly citations: ChatgptCitation[];
}

/** A category and a name, each in quotes of one kind, and a number. */
const ENTITY =
  /\[\s*["']((?<=")[^"\n]*(?=")|(?<=')[^'\n]*(?='))["']\s*,\s*["']((?<=")[^"\n]*(?=")|(?<=')[^'\n]*(?='))["']\s*,\s*(\d+)\s*\]/
    .source;
export const MARKED_ENTITY = new RegExp(`\\uE200entity\\uE202\\s*${ENTITY}\\s*\\uE201`, "g");
export const BARE_ENTITY = new RegExp(`entity${ENTITY}`, "g");

export const MARKED_CITATIONS = /\uE200cite\uE202([^\uE200\uE201]*)\uE201/g;
export const BARE_CITATIONS = /cite((?:turn\d+search\d+)+)/g;
/** Of older texts and of long reports: a page by its number, and mostly the lines in it. */
export const NUMBERED_PAGE = /【((\d+)†(?:source|L\d+(?:-L\d+)?))】/g;
/** A file that was searched, by the number of the search and its own, and mostly by its name. */
export const SEARCHED_FILE = /【((\d+):(\d+)†([^【】\n]+))】/g;
const NO_FILE_NAME = /^(?:source|L\d[\dL-]*)$/;

/** Entities and citations have forms of their own. */
export const OTHER_SPAN = /\uE200(?!entity\uE202|cite\uE202)\w+\uE202([^\uE200\uE201]*)\uE201/g;
/** An answer was interrupted in the middle of it. */
export const CUT_SPAN = /\uE200[^\uE201\s]*$/g;
/** Around words that a source confirms. */
export const LOOSE_MARKS = /[\uE203-\uE206]/g;

const SEPARATOR = "\uE202";
const MARKUP_CHARACTERS = /[\uE200-\uE202]/g;
/** Of a search, or of another way to the web, such as "turn0news3". */
const CITATION = /turn(\d+)[a-z]+(\d+)/g;
const REFERENCE = /^turn\d+[a-z]+\d+$/;
/** Other references stand for something that is shown, such as a picture or the weather. */
const REFERENCE_TO_SOURCE = /^turn\d+(?:search|news|view|fetch|file|academia|reddit|youtube|video)\d+$/;
const LINES_OF_FILE = /^L\d+(?:-L?\d+)?$/;
const WEB_ADDRESS = /^https?:\/\//;
const MAY_HAVE_SIGNS = /[\uE200-\uE206†]|entity\[|citeturn/;

/** The text of a message in markdown, with the words and numbers that a reader sees in the place of ChatGPT's own signs. */
export function withoutChatgptSigns(text: string): string {
  if (!MAY_HAVE_SIGNS.test(text)) return text;
  const cite = (sign: string, references: string) => writeCitations(parseCitations(references)) || sign;
  const name = (sign: string, category: string, entity: string) =>
    category.trim() && entity.trim() ? entity.trim() : sign;
  return text
    .replace(MARKED_ENTITY, name)
    .replace(BARE_ENTITY, name)
    .replace(MARKED_CITATIONS, cite)
    .replace(BARE_CITATIONS, cite)
    .replace(NUMBERED_PAGE, "[$2]")
    .replace(
      SEARCHED_FILE,
      (_, _key, _search, result: string, file: string) => `[${nameSearchedFile(file) ?? Number(result) + 1}]`,
    )
    .replace(OTHER_SPAN, (_, body: string) => {
      const { words, url = "", citations } = readShownSpan(body);
      return (words || url) + writeCitations(citations);
    })
    .replace(CUT_SPAN, "")
    .replace(LOOSE_MARKS, "");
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

/**
 * Messages also hold lists of news, links, products, pictures and whatever else the service knows to show. Of these
 * stay the words that are meant for a reader, and references to their sources.
 */
export function readShownSpan(body: string): ShownSpan {
  const fields = body.split(SEPARATOR).flatMap(readField);
  const references = fields.filter((field) => REFERENCE_TO_SOURCE.test(field));
  return {
    words: fields.filter((field) => !isMachineTalk(field)).join(", "),
    url: fields.find((field) => WEB_ADDRESS.test(field)),
    citations: references.flatMap(parseCitations),
  };
}

/** Names stand in lists, beside the reference to what they name. Objects say how something is to be shown. */
function readField(field: string): string[] {
  if (!/^\s*[[{]/.test(field)) return [field.trim()];
  try {
    const list: unknown = JSON.parse(field);
    return Array.isArray(list) ? list.filter((item) => typeof item === "string") : [];
  } catch {
    return [];
  }
}

const isMachineTalk = (field: string): boolean =>
  field === "" || [REFERENCE, LINES_OF_FILE, WEB_ADDRESS].some((pattern) => pattern.test(field));
