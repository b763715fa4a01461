import { expect, it } from "vitest";
import { globToRegex } from "./glob-to-regex.ts";

it.each([
  ["**/*", "a.md", true],
  ["**/*", "a/b/c.md", true],
  ["*.md", "a/b.md", false],
  ["**/*.{md,txt}", "a/b.txt", true],
  ["**/*.{md,txt}", "a/b.text", false],
  ["docs/**", "docs/a/b", true],
  ["docs/**", "docs2/a", false],
  ["scan-?[0-9].pdf", "scan-12.pdf", true],
  ["scan-[!0-9].pdf", "scan-1.pdf", false],
  ["C+ (1).txt", "C+ (1).txt", true],
  ["a.md", "axmd", false],
])("the pattern %s on %s: %s", (pattern, path, matches) => {
  expect(globToRegex(pattern).test(path)).toBe(matches);
});
