type Replacement = readonly [pattern: RegExp, replacement: string];

/** What UTF-8 looks like that was read as single bytes. Â, â and Í are what it leaves behind. */
export const DOUBLE_ENCODED_REPLACEMENTS: readonly Replacement[] = [
  [/\u00E2\u0080[\u0099\u0098]/g, "'"],
  [/\u00E2\u0080[\u009C\u009D]/g, '"'],
  [/\u00E2\u0080\u00BA/g, "\u203A"],
  [/\u00E2\u0080\u00B9/g, "\u2039"],
  [/\u00E2\u0084\u00A2/g, "\u2122"],
  [/\u00C2\u00AE/g, "\u00AE"],
  [/\u00C2\u00A9/g, "\u00A9"],
  [/\u00E2\u0080\u0093/g, "\u2013"],
  [/\u00E2\u0080\u0094/g, "\u2014"],
  [/\u00C2\u00A0/g, " "],
  [/\u00E2\u0080\u00A6/g, "..."],
  [/\u00E2\u0082\u00AC/g, "\u20AC"],
  [/\u00C2\u00A3/g, "\u00A3"],
  [/\u00C2\u00A5/g, "\u00A5"],
  [/\u00C2\u00BA/g, "\u00B0"],
  [/\u00C2\u00AA/g, "\u00AA"],
  [/\u00C3\u0097/g, "\u00D7"],
  [/\u00C3\u00B7/g, "\u00F7"],
  [/\u00C2\u00B1/g, "\u00B1"],
  [/\u00E2\u0080\u0087\u00CD\u008F/g, ""],
  [/\u00C2\u00AD/g, ""],
  // The filler behind a preview text. No two parts of a unit can match the same, or long runs would take for ever.
  [
    /(?:[\u00CD\u00ED]\s*[\u00C2\u00E2][^\S\u00A0\uFEFF]*[\u00C2\u00E2\u00A0\uFEFF][\s\u00C2\u00E2]*){2,}/g,
    "",
  ],
  // Words end in these letters too, like AQUÍ and hâlâ, and Í is itself one.
  [/(?<!\p{Lu})\u00C2(?=\s|$)/gu, ""],
  [/(?<!\p{L})\u00E2(?=\s|$)/gu, ""],
  [/(?<=\p{Ll})\u00CD(?=\s|$)|(?<!\p{L})\u00CD(?=\s*$)/gu, ""],
  [/\u00EF\u00BB\u00BF/g, ""],
];

export const SMART_QUOTE_REPLACEMENTS: readonly Replacement[] = [
  [/[\u2018-\u201B]/g, "'"],
  [/[\u201C-\u201F]/g, '"'],
];

export const DASH_REPLACEMENTS: readonly Replacement[] = [
  [/[\u2013-\u2015]/g, "-"],
  [/[\u2010-\u2012]/g, "-"],
];

export function replaceAllOf(text: string, replacements: readonly Replacement[]): string {
  return replacements.reduce((result, [pattern, replacement]) => result.replace(pattern, replacement), text);
}
