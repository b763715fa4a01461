/** What mail programs put between the parts of a message, and what no person writes as a line of its own. */
const BOUNDARY_LINE =
  /^(?=.{3,80}$)--(?:-*=?_[\w.=-]*\d|[\w.=-]*(?:nextpart|boundary|apple-mail)[\w.=-]*\d|b\d_[0-9a-f]{8}|={4,}\d|0{10}[0-9a-f]{12})[\w.=-]*[ \t]*$/i;
/** Parsing marks blocks within a text by this character. */
const PLACEHOLDER = "\uFFFC";
const LEADING_PLACEHOLDERS = /^\uFFFC+/;
const TOLD_LENGTH = 80;

export interface NormalizedMarkdown {
  readonly content: string;
  readonly sanitization: { readonly removedLines: readonly string[]; readonly warnings: readonly string[] };
}

/** Removes from the text of a mail what its program wrote for itself. */
export function normalizeMarkdown(
  text: string | null | undefined,
  { emailId }: { readonly emailId?: string } = {},
): NormalizedMarkdown {
  const { content, removed } = sanitizeContent(text ?? "");
  const origin = emailId ? `[email ${emailId}] ` : "";
  const warnings = removed.map(
    (item) => `${origin}Removed MIME/placeholder artifact from markdown: ${item.slice(0, TOLD_LENGTH)}`,
  );
  return { content, sanitization: { removedLines: removed, warnings } };
}

export function sanitizeContent(text: string): { content: string; removed: string[] } {
  const content = text.replaceAll("\r\n", "\n");
  if (!content.trim()) return { content: text, removed: [] };
  const stripped = stripBoundaryLines(content);
  if (!stripped.content.includes(PLACEHOLDER)) return stripped;
  const { kept, removed } = filterParagraphs(stripped.content.split("\n\n"));
  return { content: kept.join("\n\n"), removed: [...stripped.removed, ...removed] };
}

export function filterParagraphs(paragraphs: readonly string[]): { kept: string[]; removed: string[] } {
  const isArtifact = (paragraph: string) =>
    BOUNDARY_LINE.test(paragraph) || (paragraph.includes(PLACEHOLDER) && !/[^\s\uFFFC]/.test(paragraph));
  return {
    kept: paragraphs
      .filter((paragraph) => !isArtifact(paragraph))
      .map((paragraph) => paragraph.replace(LEADING_PLACEHOLDERS, "")),
    removed: paragraphs.filter(isArtifact),
  };
}

function stripBoundaryLines(content: string): { content: string; removed: string[] } {
  if (!/^--/m.test(content)) return { content, removed: [] };
  const lines = content.split("\n");
  const removed = lines.filter((line) => BOUNDARY_LINE.test(line));
  if (removed.length === 0) return { content, removed };
  return { content: lines.filter((line) => !BOUNDARY_LINE.test(line)).join("\n"), removed };
}
