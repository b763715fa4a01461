const GLOB_TOKEN = /(?:\*\*\/)+|\*+|\?|\{[^{}]*\}|\[[^\]]+\]|[\\^$.|+()[\]{}]/g;

/** A pattern such as "**\/*.{md,txt}" as an expression over relative paths with "/" between their folders. */
export function globToRegex(pattern: string): RegExp {
  return new RegExp(`^${translate(pattern.replaceAll("\\", "/"))}$`, "s");
}

function translate(glob: string): string {
  return glob.replace(GLOB_TOKEN, (token) => {
    if (token.startsWith("**")) return token.endsWith("/") ? "(?:[^/]+/)*" : ".*";
    if (token === "*") return "[^/]*";
    if (token === "?") return "[^/]";
    if (/^\{.*\}$/s.test(token)) return `(?:${token.slice(1, -1).split(",").map(translate).join("|")})`;
    if (/^\[.+\]$/s.test(token)) return token.replace(/^\[!/, "[^");
    return `\\${token}`;
  });
}
