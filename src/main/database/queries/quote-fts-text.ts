/** The FTS5 string that finds exactly this text, whatever characters it holds. */
export function quoteFtsText(text: string): string {
  return `"${text.replaceAll('"', '""')}"`;
}
