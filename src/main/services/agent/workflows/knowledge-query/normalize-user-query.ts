export const QUERY_ABBREVIATIONS: Readonly<Record<string, string>> = {
  "w/": "with",
  "w/o": "without",
  "b/c": "because",
  "re:": "regarding",
  abt: "about",
  thru: "through",
  btw: "between",
  esp: "especially",
};

// The longer of two that begin alike comes first.
const ABBREVIATION = new RegExp(
  `(?<!\\w)(?:${Object.keys(QUERY_ABBREVIATIONS)
    .toSorted((one, other) => other.length - one.length)
    .join("|")})(?!\\w)`,
  "gi",
);

/** The question as it would be written with more time. */
export function normalizeUserQuery(text: string): string {
  return text
    .trim()
    .replace(/\s+/g, " ")
    .replace(ABBREVIATION, (abbreviation) => QUERY_ABBREVIATIONS[abbreviation.toLowerCase()]!)
    .replace(/[?!.]+([?!.])/g, "$1");
}
