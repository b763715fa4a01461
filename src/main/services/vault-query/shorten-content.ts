import { withoutSections } from "../../../../shared/reading/beside-answer.ts";
import { beginningToRead } from "../../libs/beginning-of.ts";

const TITLE_LENGTH = 80;
/** Links with long addresses may stand in front. */
const READ_CHARACTERS = 4000;
export const EXCERPT_LENGTH = 240;
export const LONGEST_EXCERPT = 2000;
/** Some writings have no blanks: then the text is cut where it is. */
const LONGEST_WORD = 24;

const FIRST_LINE =
  /^(?:[\s>]|[#*+-]+\s|\[[ x]\] |\[![^\]\s]+\]|(?:`{3,}|~{3,})[^`~\n]*\n)*(?<line>(?!>)\S*[^\s#>*+-].*)/;
/** Other stars are part of what is written: "*.md", "2*3*4". */
const EMPHASIS = /(?<![\w*])(\*{1,3})(?=[\p{L}\p{N}])(.*?\S)\1(?![\w*])/gu;
const LINK = /\[([^[\]]+)\]\([^()\s]+\)/g;
const SIGN_OF_FOOTNOTE = /\[\^[^\]\s]+\](?:: )?/g;

/**
 * The first line of a block that says anything, without the signs of headings, quotes, lists and code before it, and of
 * bold and slanted words. Links have their names alone.
 */
export function titleOf(content: string): string {
  // Older answers tell in the same text what was thought before.
  const said = content.startsWith("<") ? withoutSections(content) : content;
  const line = (FIRST_LINE.exec(said || content)?.groups?.line ?? "").slice(0, READ_CHARACTERS);
  const named = line.replace(SIGN_OF_FOOTNOTE, "").replace(LINK, "$1").replace(EMPHASIS, "$2");
  return excerptOf(named, TITLE_LENGTH);
}

/** The beginning of a block's content on one line. Whoever shows a block to an AI in short shows this. */
export function excerptOf(content: string, length = EXCERPT_LENGTH): string {
  // Of a very long text the rest needn't be looked at. Some begin with long addresses, which take no room.
  const text = content
    .slice(0, 20 * length)
    .replace(/\s+/g, " ")
    .trim();
  if (text.length <= length) return text;
  const cut = beginningToRead(text, length - 1);
  const blank = cut.lastIndexOf(" ");
  // A shortened address ends like that itself.
  return `${blank > length - LONGEST_WORD ? cut.slice(0, blank) : cut}…`.replace(/……$/, "…");
}
