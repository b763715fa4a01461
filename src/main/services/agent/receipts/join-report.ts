/** A head line, and below it what there is to list. */
export function joinReport(headLine: string, lines: readonly string[]): string {
  return lines.length > 0 ? [headLine, "", ...lines].join("\n") : headLine;
}
