/**
 * Reduces markup to plain text on one line. Declarations and encoded copies go first, then tags,
 * then character references are decoded, and blanks are collapsed last.
 */
const NAMED_CHARACTERS: Readonly<Record<string, string>> = {
  amp: "&",
  lt: "<",
  gt: ">",
  quot: '"',
  apos: "'",
  nbsp: " ",
  shy: "",
  hellip: "…",
  ndash: "–",
  mdash: "—",
  lsquo: "‘",
  rsquo: "’",
  ldquo: "“",
  rdquo: "”",
  laquo: "«",
  raquo: "»",
  bull: "•",
  middot: "·",
  times: "×",
  deg: "°",
  euro: "€",
  pound: "£",
  copy: "©",
  reg: "®",
  trade: "™",
  sect: "§",
  para: "¶",
  auml: "ä",
  ouml: "ö",
  uuml: "ü",
  Auml: "Ä",
  Ouml: "Ö",
  Uuml: "Ü",
  szlig: "ß",
  eacute: "é",
  egrave: "è",
  agrave: "à",
  ccedil: "ç",
  ntilde: "ñ",
};
const LAST_CHARACTER = 0x10ffff;

/** The text of ENML, HTML or XML. Each expression ends at the next tag, so that broken markup takes no longer. */
export function stripMarkup(markup: string): string {
  const text = markup.replace(/<\?xml\b[^<>]*>|<!DOCTYPE\b[^<>]*>/gi, "").replace(/<!\[CDATA\[|\]\]>/g, "");
  // Tags must go before references are decoded: "&lt;b&gt;" is written text and has to survive as
  // "<b>".
  return withoutEncodedCopies(text)
    .replace(/<\/?[a-z!][^<>]*>/gi, " ")
    .replace(/&(?:#x([\da-f]+)|#(\d+)|([a-z]+));/gi, decodeCharacter)
    .replace(/\s+/g, " ")
    .trim();
}

/** Evernote keeps what it has drawn a second time beside it, encoded. */
function withoutEncodedCopies(text: string): string {
  if (!text.includes("--en-chs")) return text;
  let kept = "";
  let end = 0;
  for (const { 0: tag, index } of text.matchAll(/<div\b[^<>]*>/gi)) {
    if (index < end || !tag.includes("--en-chs")) continue;
    const closing = /<\/div>/gi;
    // The search starts at the opening tag. After a hit, lastIndex stands just behind the closing
    // tag, where the kept text resumes.
    closing.lastIndex = index;
    // Without a closing tag nothing more is cut, and the rest stays.
    if (!closing.test(text)) break;
    kept += text.slice(end, index);
    end = closing.lastIndex;
  }
  return kept + text.slice(end);
}

function decodeCharacter(reference: string, hex?: string, decimal?: string, name?: string): string {
  // Names are looked up with their case, as "Auml" and "auml" differ. Unknown ones stay as
  // written.
  if (name) return NAMED_CHARACTERS[name] ?? reference;
  const code = hex ? Number.parseInt(hex, 16) : Number(decimal);
  // String.fromCodePoint throws above the last character.
  return code <= LAST_CHARACTER ? String.fromCodePoint(code) : reference;
}
