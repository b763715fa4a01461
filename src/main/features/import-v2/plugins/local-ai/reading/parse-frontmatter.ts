import { parse } from "yaml";
import { isRecord, type PlainRecord } from "../../../../../../../shared/values.ts";

export interface FrontmatterResult {
  readonly frontmatter: PlainRecord | null;
  readonly markdown: string;
}

const FENCE = "---";

/** Splits what a markdown text says of itself from the rest. */
export function parseFrontmatter(text: string): FrontmatterResult {
  const lines = text.startsWith(FENCE) ? text.split("\n") : [];
  const end = lines.findIndex((line, index) => index > 0 && line.trim() === FENCE);
  if (end === -1) return { frontmatter: null, markdown: text };
  const markdown = lines
    .slice(end + 1)
    .join("\n")
    .trim();
  return { frontmatter: parseFields(lines.slice(1, end).join("\n")), markdown };
}

function parseFields(yaml: string): PlainRecord | null {
  if (yaml.trim() === "") return null;
  try {
    const fields: unknown = parse(yaml, { logLevel: "error", prettyErrors: false });
    return isRecord(fields) ? fields : null;
  } catch (error) {
    // Without `prettyErrors` it quotes nothing of the text, which is private.
    console.warn(`Failed to parse YAML frontmatter: ${error}`);
    return null;
  }
}
