import { accentedFormsOf, withoutAccents } from "./accents.ts";
import { comparedText, SIGNS_ALIKE } from "./compared-text.ts";

const SHORTEST_INDEXED_TEXT = 3;

/**
 * Letters and digits of the writings that set words apart, up to those of Ethiopia and Cambodia. Chinese, Japanese and
 * Korean ones have their places further on.
 */
const LETTERS_OF_SPACED_WORDS = "0-9A-Z_a-z\\u00aa\\u00b5\\u00ba\\u00c0-\\u0e00\\u1200-\\u1fff";
const BEGINS_WITH_LETTER = new RegExp(`^[${LETTERS_OF_SPACED_WORDS}]`);
const ENDS_WITH_LETTER = new RegExp(`[${LETTERS_OF_SPACED_WORDS}]$`);
/** Between the letters of a term, a text may have what is left out where texts are compared. */
const LEFT_OUT = `[${SIGNS_ALIKE[""]}]`;
const BLANK = `[ ${SIGNS_ALIKE[" "]}]`;
const BLANK_OR_LEFT_OUT = `[ ${SIGNS_ALIKE[" "]}${SIGNS_ALIKE[""]}]`;
/** Accents behind their letters, and the writings that build characters of several. */
const MAY_NEED_COMPOSING = /[\u0300-\u1fff\u3000-\uffff]/;

/** The last ones are the sign of a footnote, and the end of a link with its address. */
const SIGNS = `(?:~~|\\^|\\[\\^[^\\]\\s]+\\]|\\[|\\]\\([^()\\s]*\\)|${LEFT_OUT})`;
const MAY_HAVE_SIGNS = /~~|\^|\]\(/;

/** The index finds any three characters or more. What is shorter has to be looked for in the texts. */
export function isIndexed(term: string): boolean {
  return [...comparedText(term).normalize("NFC")].length >= SHORTEST_INDEXED_TEXT;
}

/** How the index may hold the term: an accent is stored with its letter or behind it. */
export function formsOf(term: string): string[] {
  const text = comparedText(term);
  return [...new Set([text, text.normalize("NFC"), text.normalize("NFD")])];
}

/** Whether a term is only found as a word of its own: "AI" not in "said". */
export function isWholeWord(term: string): boolean {
  return !isIndexed(term) && (BEGINS_WITH_LETTER.test(term) || ENDS_WITH_LETTER.test(term));
}

/** For `patternOf`. Most texts are composed as they are, which is quicker to see than to do. */
export function compose(text: string): string {
  return MAY_NEED_COMPOSING.test(text) ? text.normalize("NFC") : text;
}

/** Finds the term in composed texts, whatever the case, and also where two finds overlap: each is the first group. */
export function patternOf(term: string): RegExp {
  const pattern = joinLetters(lettersOf(comparedText(term).normalize("NFC")));
  return new RegExp(
    withinWord(term, (after) => `(?=(${pattern})${after})`),
    "giu",
  );
}

/** As `patternOf`, whatever accents the term and the text have. */
export function anyAccentPatternOf(term: string): RegExp {
  const letters = Array.from(withoutAccents(comparedText(term)), (letter) => {
    const { composed, decomposed } = accentedFormsOf(letter);
    const accents = decomposed.length > 1 ? "[\\u0300-\\u036f]*" : "";
    return (composed.length > 1 ? `[${composed.join("")}]` : patternOfLetter(letter)) + accents;
  });
  return new RegExp(
    withinWord(term, (after) => `(?=(${joinLetters(letters)})${after})`),
    "giu",
  );
}

/** For a pattern that marks the term in a text as it is stored. Its letters may have something `between` them. */
export function markPatternOf(term: string, between = LEFT_OUT): string {
  const forms = formsOf(term).map((form) => joinLetters(lettersOf(form), between));
  return withinWord(term, (after) => `(?:${forms.join("|")})${after}`);
}

/**
 * The same for a text that was written for a reader: what is crossed out, raised or a link may begin or end in the middle
 * of a term, which was found without their signs.
 */
export function markPatternIn(text: string, term: string): string {
  const pattern = markPatternOf(term);
  if (!MAY_HAVE_SIGNS.test(text) || new RegExp(pattern, "iu").test(text)) return pattern;
  return markPatternOf(term, SIGNS);
}

function joinLetters(letters: readonly string[], between = LEFT_OUT): string {
  const betweenWords = between === LEFT_OUT ? BLANK_OR_LEFT_OUT : `(?:${BLANK}|${between})`;
  const last = letters.length - 1;
  return letters
    .map((letter, index) => {
      if (letter === " ") return `${BLANK}${betweenWords}*`;
      return index < last ? `${letter}${between}*` : letter;
    })
    .join("");
}

const lettersOf = (text: string): string[] => Array.from(text, patternOfLetter);

function patternOfLetter(letter: string): string {
  if (letter === "-" || letter === "'") return `[${letter}${SIGNS_ALIKE[letter]}]`;
  return letter.replace(/[\\^$.*+?()[\]{}|]/, "\\$&");
}

function withinWord(term: string, buildPattern: (after: string) => string): string {
  if (isIndexed(term)) return buildPattern("");
  const before = BEGINS_WITH_LETTER.test(term) ? `(?<![${LETTERS_OF_SPACED_WORDS}])` : "";
  return before + buildPattern(ENDS_WITH_LETTER.test(term) ? `(?![${LETTERS_OF_SPACED_WORDS}])` : "");
}
