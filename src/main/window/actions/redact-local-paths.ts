const REPLACEMENTS: readonly (readonly [RegExp, string])[] = [
  [/(?:^|\s)\/[^\s"'`]+/g, " [local path]"],
  [/[a-z]:\\[^\s"'`]+/gi, "[local path]"],
  [/(?<![^\s"'`])[^\s"'`]+\.gguf\b/gi, "[local GGUF model]"],
];

/** A text without the names of folders and model files on this computer. */
export function redactLocalPaths(text: string): string {
  return REPLACEMENTS.reduce((rest, [pattern, marker]) => rest.replace(pattern, marker), text);
}
