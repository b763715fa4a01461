import { isRecord, type PlainRecord, parseRecord } from "../../../libs/parse-record.ts";
import { hideQuotedNames, isDocumentName } from "./hide-quoted-names.ts";
import { redactDiagnosticObject, redactDiagnosticString } from "./redact-diagnostics.ts";

/** Members whose texts are the application's own words. All other prose can be the user's. */
const OWN_WORDS = /^(?:body|message|error|reason|cause|details?|note|warning|stack|exception\..+)$/i;
const CODE_WORD = /^[\w:.@*+-]{0,100}$/;
const OWN_PATH = /[\\/]config[\\/](?:database|vaults|logs|temp|help|merge|sourceData)\b/;
/** What the user's files and conversations are called. */
const GIVEN_NAME =
  /(?:file|dir|folder|original|attachment|sheet|chat|contact|thread|project|collection)[-_]?name$|^links$/i;

/** The lines of a log file as they may leave the computer. */
export function redactLog(log: string): string {
  return log.split("\n").map(redactLine).join("\n");
}

function redactLine(line: string): string {
  const record = parseRecord(line);
  return record
    ? JSON.stringify(hidePrivateTexts(redactDiagnosticObject(record)))
    : hideQuotedNames(redactDiagnosticString(line));
}

function hidePrivateTexts(record: PlainRecord): PlainRecord {
  return Object.fromEntries(
    Object.entries(record).map(([key, value]) => [key, hideIfPrivate(value, key)] as const),
  );
}

function hideIfPrivate(value: unknown, key: string): unknown {
  if (typeof value === "string") return hideText(value, key);
  if (Array.isArray(value)) return value.map((member) => hideIfPrivate(member, key));
  return isRecord(value) ? hidePrivateTexts(value) : value;
}

function hideText(text: string, key: string): string {
  if (OWN_WORDS.test(key)) return hideQuotedNames(text);
  const isCode = CODE_WORD.test(text) && !GIVEN_NAME.test(key) && !isDocumentName(text);
  return isCode || OWN_PATH.test(text) ? text : "[REDACTED]";
}
