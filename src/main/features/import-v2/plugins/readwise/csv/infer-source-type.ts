export type ReadwiseSourceType = "tweet" | "podcast" | "video" | "document" | "research-paper" | "article";

const TITLE_RULES: readonly (readonly [RegExp, ReadwiseSourceType])[] = [
  [/tweet/, "tweet"],
  [/podcast|episode/, "podcast"],
  [/video|youtube/, "video"],
  [/pdf|doc|paper/, "document"],
  [/research|study/, "research-paper"],
];

/** An exported table doesn't say what was read. */
export function inferSourceType(title: string, author: string): ReadwiseSourceType {
  const found = TITLE_RULES.find(([pattern]) => pattern.test(title.toLowerCase()));
  if (found) return found[1];
  return author.toLowerCase().includes("university") ? "research-paper" : "article";
}
