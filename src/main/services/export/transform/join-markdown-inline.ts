const EMPHASIS = /^(\*{1,2}|~~)(?!\*)(.*[^*~])\1$/s;
const TAGS: Readonly<Record<string, string>> = { "**": "strong", "*": "em", "~~": "del" };
const WORD = /[^\s\p{P}\p{S}]/u;

/** The pieces of a line, so that each sign of emphasis is one to every reader. */
export function joinMarkdownInline(pieces: readonly string[]): string {
  return pieces.reduce((line, piece, index) => {
    if (line.endsWith("!") && piece.startsWith("[")) return `${line.slice(0, -1)}\\!${piece}`;
    return line + fitEmphasis(line, piece, pieces[index + 1] ?? "");
  }, "");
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
