import { isRecord, type PlainRecord, parseRecord } from "../../../../../shared/values.ts";
import { hideQuotedNames, isDocumentName, OWN_PATH } from "./hide-quoted-names.ts";
import { redactDiagnosticObject, redactDiagnosticString } from "./redact-diagnostics.ts";

/** Members whose texts are the application's own words. All other prose can be the user's. */
const OWN_WORDS = /^(?:body|message|error|reason|cause|details?|note|warning|stack|exception\..+)$/i;
const CODE_WORD = /^[\w:.@*+-]{0,100}$/;
/** What the user's things are called, which may be a single word. Whoever deletes a project has to type its name. */
const GIVEN_NAME = /(?:name|title|label)s?$|^(?:links|expected|provided)$/i;
/** What the application itself has names for. Those of vaults help to understand a log. */
const NAMED_BY_US =
  "action|database|(?:actual|expected)?datasource|error|model|plugin|provider|subsystem|tool|vault";
const OWN_NAME = new RegExp(
  `^(?:${NAMED_BY_US}|app|db|event|logger|metric|package|renderer|scope|service)[-_.]?names?$`,
  "i",
);
/** Whose member "name" is such a name. */
const OWN_THING = new RegExp(`^(?:${NAMED_BY_US}|instrumentationScope|largestTable)s?$`, "i");

/** The lines of a log file as they may leave the computer. */
export function redactLog(log: string): string {
  return log.split("\n").map(redactLine).join("\n");
}

function redactLine(line: string): string {
  const record = parseRecord(line);
  return record
    ? JSON.stringify(hidePrivateTexts(redactDiagnosticObject(record), ""))
    : hideQuotedNames(redactDiagnosticString(line));
}

/** The record stands under the key of its owner. */
function hidePrivateTexts(record: PlainRecord, owner: string): PlainRecord {
  const isOurs = OWN_THING.test(owner);
  return Object.fromEntries(
    Object.entries(record).map(([key, value]) => {
      const isGiven = GIVEN_NAME.test(key) && !OWN_NAME.test(key) && !(isOurs && key === "name");
      return [key, hideIfPrivate(value, key, isGiven)] as const;
    }),
  );
}

function hideIfPrivate(value: unknown, key: string, isGiven: boolean): unknown {
  if (typeof value === "string") return hideText(value, key, isGiven);
  if (Array.isArray(value)) return value.map((member) => hideIfPrivate(member, key, isGiven));
  return isRecord(value) ? hidePrivateTexts(value, key) : value;
}

function hideText(text: string, key: string, isGiven: boolean): string {
  if (OWN_WORDS.test(key)) return hideQuotedNames(text);
  const isCode = CODE_WORD.test(text) && !isGiven && !isDocumentName(text);
  return isCode || OWN_PATH.test(text) ? text : "[REDACTED]";
}
