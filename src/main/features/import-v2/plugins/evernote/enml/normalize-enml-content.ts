import { NORMALIZED_ENML_HTML_ENTITIES } from "./enml-vocabulary.ts";

export interface NormalizedEnml {
  readonly content: string;
  readonly replacementCount: number;
  /** By the entity's name in lower case. */
  readonly replacementsByEntity: Readonly<Record<string, number>>;
}

/** The markup without its XML declaration and its document type. */
export function stripPreamble(text: string): string {
  return text
    .trim()
    .replace(/^<\?xml[^?]*\?>\s*/, "")
    .replace(/^<!DOCTYPE[^>]*>\s*/i, "");
}

/** Replaces the names of characters that XML doesn't know. */
export function normalizeEnmlContent(text: string): NormalizedEnml {
  const replacementsByEntity: Record<string, number> = {};
  let replacementCount = 0;
  const content = text.replace(/&([a-z]+);/gi, (reference, written: string) => {
    const name = written.toLowerCase();
    const character = NORMALIZED_ENML_HTML_ENTITIES.get(name);
    if (character === undefined) return reference;
    replacementsByEntity[name] = (replacementsByEntity[name] ?? 0) + 1;
    replacementCount += 1;
    return character;
  });
  return { content, replacementCount, replacementsByEntity };
}

export function formatReplacementSummary({ replacementsByEntity }: NormalizedEnml): string {
  return Object.entries(replacementsByEntity)
    .map(([name, count]) => `${name}: ${count}`)
    .join(", ");
}
