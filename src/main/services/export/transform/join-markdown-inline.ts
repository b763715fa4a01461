const EMPHASIS = /^(\*{1,2}|~~)(?!\*)(.*[^*~])\1$/s;
const TAGS: Readonly<Record<string, string>> = { "**": "strong", "*": "em", "~~": "del" };
const WORD = /[^\s\p{P}\p{S}]/u;

/** The pieces of a line, so that each sign of emphasis is one to every reader. */
export function joinMarkdownInline(pieces: readonly string[]): string {
  const written: string[] = [];
  for (const [index, piece] of pieces.entries()) {
    const before = written.at(-1) ?? "";
    // Together they would be a picture.
    if (before.endsWith("!") && piece.startsWith("[")) written.push(`${written.pop()!.slice(0, -1)}\\!`);
    written.push(fitEmphasis(before, piece, pieces[index + 1] ?? ""));
  }
  return written.join("");
}

/** Between a word and punctuation a sign means nothing, and signs side by side run together. Tags always work. */
function fitEmphasis(before: string, piece: string, after: string): string {
  const [, sign, text] = EMPHASIS.exec(piece) ?? [];
  if (sign === undefined || text === undefined) return piece;
  const last = lastCharacter(before);
  const next = firstCharacter(after);
  const opens = last !== sign[0] && (WORD.test(firstCharacter(text)) || !WORD.test(last));
  const closes = next !== sign[0] && (WORD.test(lastCharacter(text)) || !WORD.test(next));
  return opens && closes ? piece : `<${TAGS[sign]}>${text}</${TAGS[sign]}>`;
}

const firstCharacter = (text: string): string => String.fromCodePoint(text.codePointAt(0) ?? 32);
const lastCharacter = (text: string): string => Array.from(text.slice(-2)).at(-1) ?? " ";
