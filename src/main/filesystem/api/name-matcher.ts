/**
 * "glob": the whole name, "*" standing for any run of characters; "regex": anywhere in the name; "fuzzy": the name
 * contains the query.
 */
export type NameMatchType = "glob" | "regex" | "fuzzy";

/** Letter case never counts. Throws when the query forms no valid pattern. */
export function nameMatcher(query: string, matchType: NameMatchType): (name: string) => boolean {
  switch (matchType) {
    case "glob": {
      const pattern = new RegExp(`^(?:${query.replaceAll("*", ".*")})$`, "i");
      return (name) => pattern.test(name);
    }
    case "regex": {
      const pattern = new RegExp(query, "i");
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
