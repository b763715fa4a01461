/** Makes each a line feed. Some files have gone through programs that doubled each carriage return. */
export function normalizeLineEndings(text: string): string {
  return text.replace(/(\r+)(\n?)/g, (_, returns: string, feed) => feed || "\n".repeat(returns.length));
}
