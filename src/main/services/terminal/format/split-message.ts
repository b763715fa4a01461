export interface AnswerPiece {
  /** In MarkdownV2. Absent where there is nothing but plain text. */
  readonly formatted?: string;
  readonly plain: string;
}

/** Leaves out blank pieces, which Telegram refuses. */
export function toPlainPieces(text: string, limit: number): AnswerPiece[] {
  const pieces = splitMessage(text, limit).map((plain) => ({ plain }));
  const filled = pieces.filter(({ plain }) => plain.trim() !== "");
  return filled.length > 0 ? filled : pieces;
}

/** Cuts a plain text into pieces of at most `limit` characters, at the ends of lines where these lie well. */
export function splitMessage(text: string, limit: number): string[] {
  const pieces: string[] = [];
  let rest = text;
  while (rest.length > limit) {
    const newline = rest.lastIndexOf("\n", limit);
    const cut =
      newline > 0 && newline >= limit / 2 ? newline : limit - (splitsCharacter(rest, limit) ? 1 : 0);
    pieces.push(rest.slice(0, cut));
    rest = rest.slice(cut).replace(/^\n/, "");
  }
  if (rest || pieces.length === 0) pieces.push(rest);
  return pieces;
}

/** Whether a cut here would leave half of a character, such as an emoji, on either side. */
export function splitsCharacter(text: string, at: number): boolean {
  return (text.codePointAt(at - 1) ?? 0) > 0xffff;
}
