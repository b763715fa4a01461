import { hash } from "node:crypto";

/** Where somebody searches. Without one, everywhere. */
export interface SearchContext {
  readonly type: string;
  readonly id?: string | undefined;
}

/** Searches that differ only in capitals and spaces become the same. */
export function normalizeQuery(text: string): string {
  return text.toLowerCase().trim().replace(/\s+/g, " ");
}

export function hashQuery(text: string): string {
  return hash("sha256", text);
}

export function generateCacheKey(query: string, context?: SearchContext): string {
  const scope = context ? `${context.type}:${context.id ?? ""}` : "global";
  return `${hashQuery(normalizeQuery(query))}:${scope}`;
}
