// Names that only resemble these hold no secrets, such as "totalTokens" and "tokenizer".
const NAME =
  /(?:[\w.-]{0,40}(?:(?:api|private)[-_]?key|password|passphrase|secret|authorization|cookie|(?:access|refresh|id|bot|auth|bearer|session)[-_]?token)|token)/
    .source;
const TEXT = /"(?!")[^"\\]*(?:\\.[^"\\]*)*"/.source;

const REPLACEMENTS: readonly (readonly [RegExp, string])[] = [
  // members of JSON: a text, or a list of texts
  [
    new RegExp(String.raw`("${NAME}"\s*:\s*)(?:${TEXT}|\[\s*${TEXT}(?:\s*,\s*${TEXT})*\s*\])`, "gi"),
    '$1"[secret]"',
  ],
  // members of JSON that is itself a text within JSON
  [new RegExp(String.raw`(\\{1,7}"${NAME}\\{1,7}"\s*:\s*\\{1,7}")[^"\\]+`, "gi"), "$1[secret]"],
  // addresses and headers
  [/([?&](?:api_?key|key|(?:access_|auth_?)?token|secret|password)=)[^&\s"'\\]+/gi, "$1[secret]"],
  [/(:\/\/[^\s/:@"\\]{1,64}:)[^\s/@"\\]{1,256}(?=@)/g, "$1[secret]"],
  [/\b(Authorization:\s*\w{1,20}\s+)[\w.~+/=-]+/gi, "$1[secret]"],
  // Keys and tokens known by their form. In JSON the letter of an escaped line break can stand right before them.
  [
    /(?:\b|(?<=\\[nrt]))(?:(?:sk|pk|xai|ghp|gho|xox[a-z])[-_][\w-]{0,80}\d[\w-]{7,}|AIza[\w-]{30,}|Bearer\s+[\w.~+/=-]{16,})/g,
    "[secret]",
  ],
  [/\d{8,12}:[\w-]{35,}/g, "[secret]"],
];

/** A text, JSON or not, without the keys, tokens and passwords that it holds. JSON stays JSON. */
export function maskSecrets(text: string): string {
  return REPLACEMENTS.reduce((rest, [pattern, replacement]) => rest.replace(pattern, replacement), text);
}
