import { posix } from "node:path";
import type { LocalAiArtifactClassification } from "../policy/classify-artifact.ts";
import { parseFrontmatter } from "../reading/parse-frontmatter.ts";
import { isMarkdownPath } from "./artifact-groups.ts";
import { shorten } from "./turn-title.ts";

export type LocalAiRootProperties = Readonly<Record<string, string | boolean>>;
type Fields = Readonly<Record<string, unknown>>;

export const DESCRIPTION_MAX = 1000;

/** What an artifact says of itself, for its first block. */
export function extractLocalAiRootProperties({
  classification: { action, family },
  primaryRelativePath,
  primaryText,
  parseNonMarkdownFields,
}: {
  readonly classification: Pick<LocalAiArtifactClassification, "action" | "family">;
  readonly primaryRelativePath: string;
  readonly primaryText: string;
  readonly parseNonMarkdownFields?: (text: string) => Fields;
}): LocalAiRootProperties {
  if (action === "summarize") {
    const sourceFormat = posix.extname(primaryRelativePath).slice(1).toLowerCase();
    return { summarized: true, ...(sourceFormat && { source_format: sourceFormat }) };
  }
  const fields = isMarkdownPath(primaryRelativePath)
    ? parseFrontmatter(primaryText).frontmatter
    : parseNonMarkdownFields?.(primaryText);
  const description = firstNonEmptyString(fields?.description);
  const model = family === "agents" ? firstNonEmptyString(fields?.model) : undefined;
  return {
    ...(description && { description: shorten(description, DESCRIPTION_MAX) }),
    ...(model && { model }),
  };
}

export function firstNonEmptyString(...values: readonly unknown[]): string | undefined {
  return values.map((value) => (typeof value === "string" ? value.trim() : "")).find((text) => text !== "");
}
