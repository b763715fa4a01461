/** What markdown would read as markup, though it was typed for people, who see every sign. */
const TYPED_MARKUP = [
  // Backslashes that would take away the sign behind them.
  /\\(?=[!-/:-@[-`{-~]|$)/,
  // Emphasis, but neither lines of such signs nor names like "snake_case".
  /(?<=[^\s*])\*{1,3}(?!\*)|(?<!\*)\*{1,3}(?=[^\s*])|^\*{1,3}$/,
  /(?<![\p{L}\p{N}_])_{1,3}(?!_)|(?<!_)_{1,3}(?![\p{L}\p{N}_])/u,
  /`|(?<!~)~(?=~)/,
  // Links, characters by name, and tags. What is on the web and in angle brackets is a link anyhow.
  /\[(?=[^[\]]{0,999}\]\()/,
  /&(?=#?[a-zA-Z0-9]{1,31};)/,
  /<(?=[a-zA-Z/!?])(?![a-zA-Z][a-zA-Z0-9+.-]{1,31}:)/,
  // Headings, and plus signs that would be points of a list.
  /(?<=(?:^|\n) ?)(?:#(?=#{0,5}(?:\s|$))|\+(?=\s))/,
];
/** A backslash in an address would be part of it. */
const ADDRESS = /(?:https?:\/\/|www\.)[^\s<]+/;
const MARKUP = new RegExp([ADDRESS, ...TYPED_MARKUP].map(({ source }) => source).join("|"), "gu");
const SIGN = /[\\*_`~[&<#+]/;

/** Markdown that shows a text exactly as it is. */
export function escapeText(text: string): string {
  return SIGN.test(text) ? text.replace(MARKUP, escapeSigns) : text;
}

const escapeSigns = (found: string): string => (/^[hw]/.test(found) ? found : found.replace(/./g, "\\$&"));
