// Words that say nothing about what a tool does.
const FILLERS: ReadonlySet<string> = new Set(
  "an and any are as at be can could do does for from give have help how in into it its kestrune like me my need of on or our please should so some that the their them there these this those to tool use user want was we what when where which will with would you your"
    .split(" ")
    .map(toSingular),
);

/** The words of a text, of a name such as "vault_getDocument" too, in the form under which they are compared. */
export function tokenizeToolQuery(text: string): string[] {
  const words = text
    .replace(/(\p{Ll}|\p{N})(\p{Lu})/gu, "$1 $2")
    .toLowerCase()
    .replace(/\bback(?:ing)? up\b/g, "backup");
  return (words.match(/[\p{L}\p{N}]+/gu) ?? []).map(toSingular);
}

export function isTellingToken(token: string): boolean {
  return !FILLERS.has(token) && (token.length > 1 || /[^a-z]/.test(token));
}

function toSingular(word: string): string {
  if (word.length > 4 && word.endsWith("ies")) return `${word.slice(0, -3)}y`;
  return word.length > 2 && /[^isu]s$/.test(word) ? word.slice(0, -1) : word;
}
