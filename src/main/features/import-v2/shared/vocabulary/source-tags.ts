/** The tags of a cell that separates them by commas. */
export function parseTags(cell: string | null | undefined): string[] {
  return (cell ?? "")
    .split(",")
    .map((tag) => tag.trim())
    .filter((tag) => tag !== "");
}

/** Hashtags without their mark, in lower case. */
export function normalizeHashtags(texts: readonly string[]): string[] {
  return normalizeNames(texts, /^[#＃]+/);
}

/** Names of mentioned people without their mark, in lower case. */
export function normalizeMentions(names: readonly string[]): string[] {
  return normalizeNames(names, /^[@＠]+/);
}

function normalizeNames(names: readonly string[], mark: RegExp): string[] {
  return names.map((name) => name.trim().replace(mark, "").toLowerCase()).filter((name) => name !== "");
}
