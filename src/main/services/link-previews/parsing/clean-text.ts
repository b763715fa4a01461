/** Beyond that, it is no title or name any more but an attempt to fill the vault. */
const LONGEST_TEXT = 1_000;
const LONGEST_URL = 8_192;

/** What a page says in one line; nothing if it says nothing. */
export function cleanText(value: unknown, longest = LONGEST_TEXT): string | undefined {
  if (typeof value !== "string") return undefined;
  const text = value.replace(/\s+/g, " ").trim();
  if (text.length <= longest) return text || undefined;
  return `${text
    .slice(0, longest - 1)
    .replace(/[\uD800-\uDBFF]$/, "")
    .trimEnd()}…`;
}

/** The first text that says something. */
export function firstText(...values: readonly unknown[]): string | undefined {
  for (const value of values) {
    const text = cleanText(value);
    if (text !== undefined) return text;
  }
  return undefined;
}

/** What a page refers to, if it can be fetched at all. */
export function resolvePageUrl(value: unknown, pageUrl: string): string | undefined {
  const text = typeof value === "string" ? value.trim() : "";
  const url = text && text.length <= LONGEST_URL ? URL.parse(text, pageUrl) : null;
  return url && /^https?:$/.test(url.protocol) ? url.href : undefined;
}
