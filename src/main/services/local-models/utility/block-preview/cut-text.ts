/** The beginning of a text, without half a character at its end. */
export function cutText(text: string, maxChars: number): string {
  const start = text.trim().slice(0, maxChars);
  return start.replace(/[\uD800-\uDBFF]$/, "").trimEnd();
}
