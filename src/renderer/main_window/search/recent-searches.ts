/*
 * Keeps a short list of past searches for each vault, changed only through functions that compare
 * without regard to case.
 */
import { rememberedPerVault } from "./remembered-per-vault.ts";

const KEPT_SEARCHES = 12;

/** What was searched for, the latest first. */
export const recentSearches = rememberedPerVault<readonly string[]>("recent-searches", []);

export function rememberSearch(vaultId: string, typed: string): void {
  const text = typed.trim();
  if (!text) return;
  // Typing "Milk" with "bread" and "milk" kept gives "Milk", "bread": the old spelling goes, and
  // the thirteenth entry falls off the end.
  recentSearches(vaultId).set((searches) => [text, ...without(searches, text)].slice(0, KEPT_SEARCHES));
}

export const forgetSearch = (vaultId: string, text: string): void =>
  recentSearches(vaultId).set((searches) => without(searches, text));

const without = (searches: readonly string[], text: string): string[] =>
  searches.filter((search) => search.toLowerCase() !== text.toLowerCase());
