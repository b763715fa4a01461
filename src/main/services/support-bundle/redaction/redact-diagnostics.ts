import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
import { maskSecrets } from "../../../libs/mask-secrets.ts";

const HOME = homedir();
const HOME_PATTERN = new RegExp(`${HOME.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&")}(?![^\\\\/\\s"'])`, "g");
const NAMELESS_HOME = join(dirname(HOME), "<user>");

// Inside JSON that is itself a text, each backslash is doubled.
const REPLACEMENTS: readonly (readonly [RegExp, string])[] = [
  [/\bntn_[\w=-]+/g, "[redacted-token]"],
  [/\bsecret_[\w=-]+/gi, "[redacted-secret]"],
  [/\bBearer\s+[\w.~+/=-]+/gi, "Bearer [redacted-token]"],
  [/(\/(?:Users|home)\/)[^/\s"']+/g, "$1<user>"],
  [/(\\\\(?:\\\\)?)[^\\/\s"']+(\\\\?)Users\2[^\\/\s"']+/gi, "$1<host>$2Users$2<user>"],
  [/([a-z]:(?:\\\\?|\/)Users(?:\\\\?|\/))[^\\/\s"']+/gi, "$1<user>"],
  [/([a-z]:\\\\?(?:Documents and Settings|home|profiles)\\\\?)[^\\/\s"']+/gi, "$1<user>"],
  // The platform quotes what it could not parse.
  [/(?:\.{3})?"[\s\S]{0,80}?"(?:\.{3})? is not valid JSON/g, "[text] is not valid JSON"],
  [/[\w.%+-]{1,64}@(?:[a-z0-9-]{1,63}\.){1,8}[a-z]{2,24}\b/gi, "[address]"],
];

const SECRET_KEY =
  /(?:api|private|access|encryption|signing)[-_]?key$|password|passphrase|secret|credential|authorization|cookie|token$/i;
/** Under these, log records and settings quote what the user wrote, searched for or is called. */
const PRIVATE_KEY =
  /^(?:(?:user|search|system|raw|original|full)[-_]?)?(?:query|prompt|question|answer|text|content|title|subject|snippet|excerpt|instructions|e?mail|phone|sender|recipients?)$|(?:host|user|first|last|display)[-_.]?name$/i;

/** A text without secrets, mail addresses and the names of users in paths. */
export function redactDiagnosticString(text: string): string {
  const homeless = text.replace(HOME_PATTERN, () => NAMELESS_HOME);
  return maskSecrets(
    REPLACEMENTS.reduce((rest, [pattern, replacement]) => rest.replace(pattern, replacement), homeless),
  );
}

export function redactDiagnosticObject(record: PlainRecord): PlainRecord {
  const redactMember = ([key, value]: [string, unknown]) => {
    const isHidden = SECRET_KEY.test(key) || PRIVATE_KEY.test(key);
    return [key, isHidden ? hideTexts(value) : redactValue(value)] as const;
  };
  return Object.fromEntries(Object.entries(record).map(redactMember));
}

function hideTexts(value: unknown): unknown {
  if (typeof value === "string") return "[REDACTED]";
  return Array.isArray(value) ? value.map(hideTexts) : redactValue(value);
}

function redactValue(value: unknown): unknown {
  if (typeof value === "string") return redactDiagnosticString(value);
  if (Array.isArray(value)) return value.map(redactValue);
  return isRecord(value) ? redactDiagnosticObject(value) : value;
}
