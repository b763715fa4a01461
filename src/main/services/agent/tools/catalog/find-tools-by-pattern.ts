import { loadRe2 } from "../../../../libs/load-re2.ts";
import type { ToolCatalogEntry } from "./tool-catalog-entry.ts";

/**
 * The tools about which a pattern says something, in their own order. Whatever pattern a model writes, it takes no longer
 * than the texts are long. None at all where the pattern makes no sense.
 */
export function findToolsByPattern(
  entries: readonly ToolCatalogEntry[],
  pattern: string,
  limit: number,
): readonly ToolCatalogEntry[] | undefined {
  const RE2 = loadRe2();
  try {
    const expression = RE2.compile(pattern, RE2.CASE_INSENSITIVE);
    return entries.filter(({ searchText }) => expression.test(searchText)).slice(0, Math.max(limit, 0));
  } catch {
    return undefined;
  }
}
