/** Signs that readers take for the same. The text index is made with them: whoever changes one has to build it anew. */
export const SIGNS_ALIKE = {
  /** Line ends and blanks of any kind. A run of them is one blank. */
  " ": "\t\n\v\f\r\u00a0\u2000\u2001\u2002\u2003\u2004\u2005\u2006\u2007\u2008\u2009\u200a\u2028\u2029\u202f\u205f\u3000",
  "-": "\u2010\u2011\u2012\u2013\u2014\u2212",
  "'": "\u2018\u2019",
  /** What nobody sees, and the asterisks of Markdown. Of what stands here, the text index itself passes over zero characters. */
  "": "*\0\u00ad\u200b\u200c\u200d\u200e\u200f\u202a\u202b\u202c\u202d\u202e\u2060\u2066\u2067\u2068\u2069\ufe0f\ufeff",
} as const;

const LEFT_OUT = new RegExp(`[${SIGNS_ALIKE[""]}]`, "g");
const BLANKS = new RegExp(`[ ${SIGNS_ALIKE[" "]}]+`, "g");
const HYPHENS = new RegExp(`[${SIGNS_ALIKE["-"]}]`, "g");
const APOSTROPHES = new RegExp(`[${SIGNS_ALIKE["'"]}]`, "g");

/** The form in which texts and searches are compared. */
export function comparedText(text: string): string {
  return text.replace(LEFT_OUT, "").replace(BLANKS, " ").replace(HYPHENS, "-").replace(APOSTROPHES, "'");
}

/** The same for what somebody types or an index looks up, where an asterisk says that a word goes on. */
export const comparedQuery = (query: string): string => query.split("*").map(comparedText).join("*");
