import { isRecord, type PlainRecord } from "../../../../../../../shared/values.ts";
import { type FrontmatterResult, parseFrontmatter } from "../../local-ai/reading/parse-frontmatter.ts";

/** Splits the properties of a note from its text, in a form that the vault can store. */
export function readFrontmatter(text: string): FrontmatterResult {
  const { frontmatter, markdown } = parseFrontmatter(text);
  return { frontmatter: toStorable(frontmatter), markdown };
}

/** YAML can hold itself. */
function toStorable(frontmatter: PlainRecord | null): PlainRecord | null {
  try {
    const stored: unknown = JSON.parse(JSON.stringify(frontmatter));
    return isRecord(stored) ? stored : null;
  } catch {
    return null;
  }
}
