const MAX_CHARS = 500;

const REPLACEMENTS: readonly (readonly [RegExp, string])[] = [
  // frames of a stack trace
  [/\n\s+at .*/g, ""],
  [/\b(Bearer|Basic)\s+[\w.~+/=-]{8,}/gi, "$1 [secret]"],
  [
    /\b((?:api[-_ ]?key(?: provided)?|token|secret|password)["']?\s*[:=]\s*["']?)[^\s"',;&}]*[^\s"',;&}.]/gi,
    "$1[secret]",
  ],
  [/\b(?:sk|pk|xai|ghp|gho|xox[a-z])[-_][\w*-]{8,}|\bAIza[\w*-]{8,}/g, "[secret]"],
  [/(:\/\/)[^\s/@]{1,256}@/g, "$1"],
  [/[a-z0-9._%+-]{1,64}@[a-z0-9-]+\.[a-z0-9.-]+/gi, "[address]"],
  [/\b[0-9a-f]{32,}\b/gi, "[hash]"],
  // A quoted path may contain blanks.
  [/(["'`])(?:\/(?:Users|Volumes|private|tmp|home|root)\/|file:\/\/|[A-Za-z]:\\|\\\\)[^"'`\n]*/g, "$1[path]"],
  [
    /(^|[\s([{])(?:\/(?:Users|Volumes|private|tmp|home|root)\/|file:\/\/|[A-Za-z]:\\|\\\\)[^\s)\]}]*/g,
    "$1[path]",
  ],
  [/\s+/g, " "],
];

/** An error's text as it may be stored and logged: on one line, short, without secrets, addresses and paths. */
export function sanitizeErrorText(text: string): string {
  const safe = REPLACEMENTS.reduce((rest, [pattern, marker]) => rest.replace(pattern, marker), text).trim();
  return safe.length > MAX_CHARS ? `${safe.slice(0, MAX_CHARS - 1)}…` : safe;
}
