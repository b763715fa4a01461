import type { RE2JS } from "re2js";
import { loadRe2 } from "../../libs/load-re2.ts";

/**
 * "glob": the whole name, "*" standing for any run of characters; "regex": anywhere in the name; "fuzzy": the name
 * contains the query.
 */
export type NameMatchType = "glob" | "regex" | "fuzzy";

/** Letter case never counts. Throws when the query forms no valid pattern. */
export function nameMatcher(query: string, matchType: NameMatchType): (name: string) => boolean {
  switch (matchType) {
    case "glob": {
      const pattern = compile(query.replaceAll("*", ".*"));
      return (name) => pattern.testExact(name);
    }
    case "regex": {
      const pattern = compile(query);
      return (name) => pattern.test(name);
    }
    case "fuzzy": {
      const wanted = query.toLowerCase();
      return (name) => name.toLowerCase().includes(wanted);
    }
    default:
      return () => false;
  }
}

// Whatever a model or a user writes, the time that it takes grows only with the name's length.
function compile(pattern: string): RE2JS {
  const RE2 = loadRe2();
  return RE2.compile(pattern, RE2.CASE_INSENSITIVE | RE2.DOTALL);
}
