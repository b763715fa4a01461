/** What two texts share that a reader takes for the same. */
export function normalizeIdentityText(text: string): string {
  return text.normalize("NFKC").replace(/\s+/g, " ").trim().toLowerCase();
}
