/** A part of a line that looks the same throughout. */
export interface Piece {
  readonly text: string;
  /** Whether it only says how the text around it looks. */
  readonly isMark?: boolean;
  /** Names of styles, separated by spaces. */
  readonly look?: string;
  /** Where a link leads. */
  readonly url?: string;
}

/** Nobody formats lines of this length, and the search for pairs of marks would take long. */
const LONGEST_FORMATTED = 5_000;

// Underscores within a word belong to it.
const MARKUP =
  /(?<tick>`+)(?<code>[^`]+)\k<tick>|(?<bold>\*\*|(?<!\w)__)(?=\S)(?<strong>.+?)(?<=\S)\k<bold>(?!_\w)|(?<tilde>~~)(?=\S)(?<struck>.+?)(?<=\S)~~|(?<sign>\*|(?<![\w_])_)(?=[^\s*_])(?<emphasis>.*?[^\s*_])\k<sign>(?!\w)|!?\[(?<label>[^[\]]*)\]\((?<url>[^\s()]+(?:\([^\s()]*\)[^\s()]*)*)\)|(?<address>https?:\/\/[^\s<>"'`)\]]*[^\s<>"'`)\].,:;!?])/g;

export const plainPiece = (text: string, isMark = false): Piece => (isMark ? { text, isMark } : { text });

/** The pieces of running text, with what they say about each other. */
export function findMarkup(text: string, look = ""): Piece[] {
  if (text.length > LONGEST_FORMATTED) return [withLook({ text }, look)];
  const pieces: Piece[] = [];
  let end = 0;
  for (const match of text.matchAll(MARKUP)) {
    if (match.index > end) pieces.push(withLook({ text: text.slice(end, match.index) }, look));
    pieces.push(...readMatch(match[0], match.groups ?? {}, look));
    end = match.index + match[0].length;
  }
  if (end < text.length) pieces.push(withLook({ text: text.slice(end) }, look));
  return pieces;
}

function readMatch(
  match: string,
  { tick, code, bold, strong, tilde, struck, sign, emphasis, label, url, address }: Record<string, string>,
  look: string,
): Piece[] {
  if (code) return enclose(tick!, [withLook({ text: code }, look, "mono")], tick!);
  if (strong) return enclose(bold!, findMarkup(strong, add(look, "strong")), bold!);
  if (struck) return enclose(tilde!, findMarkup(struck, add(look, "struck")), tilde!);
  if (emphasis) return enclose(sign!, findMarkup(emphasis, add(look, "emphasis")), sign!);
  if (address) return [withLook({ text: address, url: address }, look, "link")];
  const opening = match.slice(0, match.indexOf("[") + 1);
  const name = label ? [withLook({ text: label, url: url! }, look, "link")] : [];
  return enclose(opening, name, match.slice(opening.length + label!.length));
}

const enclose = (opening: string, pieces: readonly Piece[], closing: string): Piece[] => [
  plainPiece(opening, true),
  ...pieces,
  plainPiece(closing, true),
];

function withLook(piece: Piece, look: string, more = ""): Piece {
  const all = add(look, more);
  return all ? { ...piece, look: all } : piece;
}

const add = (look: string, more: string): string => (look && more ? `${look} ${more}` : look || more);
