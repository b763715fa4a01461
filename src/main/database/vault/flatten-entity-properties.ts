import { visitEntityTexts } from "./visit-entity-texts.ts";

/** The distinct texts of a block's entity properties, one in each line, as the full-text index searches them. */
export function flattenEntityProperties(properties: unknown): string {
  const lines = new Set<string>();
  visitEntityTexts(properties, (text) => lines.add(text));
  return [...lines].join("\n");
}
