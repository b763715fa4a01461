import type { ProposedScopeRule } from "../../../../../shared/projects/scope-rule.ts";
import { toQuery } from "../../../../../shared/search/query-text.ts";
import { hasFindableWord } from "../../search/search-text.ts";

/** What finds whatever mentions this, as every search does. Undefined where nothing can be looked up. */
export function toSavedSearch(typed: string): ProposedScopeRule | undefined {
  if (!hasFindableWord(typed)) return undefined;
  return {
    ruleType: "saved_search",
    action: "include",
    targetId: toQuery(typed),
    metadata: { query: typed.trim() },
  };
}
