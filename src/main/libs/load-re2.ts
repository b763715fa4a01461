import { createRequire } from "node:module";

const load = createRequire(import.meta.url);

/**
 * Patterns that a model or a user writes: whatever they say, the time that they take grows only with the text. Loaded
 * with the first of them, as no start should wait for so large a package.
 */
export function loadRe2(): typeof import("re2js").RE2JS {
  return (load("re2js") as typeof import("re2js")).RE2JS;
}
