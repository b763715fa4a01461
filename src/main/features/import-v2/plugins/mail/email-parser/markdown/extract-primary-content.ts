/*
 * Empties the lines that hold typical phrases of a footer, then closes the gaps. Without a
 * signature among the patterns, the markdown comes back unchanged.
 */
import type { EmailPattern } from "../email-metadata.ts";

/** The markdown of a signed mail without what programs and companies write below it. */
export function extractPrimaryContentMarkdown(markdown: string, patterns: readonly EmailPattern[]): string {
  if (!patterns.some(({ type }) => type === "signature")) return markdown;
  return markdown
    .split("\n")
    .map((line) => (isBoilerplate(line.toLowerCase()) ? "" : line))
    .join("\n")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
}

function isBoilerplate(line: string): boolean {
  // The sign alone isn't enough: "all rights reserved" has to follow it in the same line.
  const copyright = line.indexOf("©");
  return (
    line.includes("unsubscribe") ||
    line.includes("sent from my") ||
    line.includes("privacy policy") ||
    (copyright >= 0 && line.includes("all rights reserved", copyright))
  );
}
