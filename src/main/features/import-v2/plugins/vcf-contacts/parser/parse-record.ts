import { buildContactFingerprint } from "./build-contact-fingerprint.ts";
import { decodeValue, splitComponents, splitEscaped, unescapeTextValue } from "./decode-value.ts";
import { malformedLine } from "./malformed-line.ts";
import { getFirstParamValue, getPrefValue, getTypeValues, parseContentLine } from "./parse-content-line.ts";
import { parsePhotoCandidate } from "./parse-photo-candidate.ts";
import type {
  VcfAddress,
  VcfChannelValue,
  VcfContact,
  VcfContentLine,
  VcfDiagnostic,
  VcfPhotoCandidate,
  VcfRecordFrame,
  VcfStructuredName,
  VcfUnknownProperty,
  VcfWarning,
} from "./vcf-records.ts";

const SUPPORTED_VERSIONS: ReadonlySet<string> = new Set(["2.1", "3.0", "4.0"]);

/** All properties that are read here. The others are kept as they are. */
const KNOWN_PROPERTIES: ReadonlySet<string> = new Set([
  "VERSION",
  "UID",
  "REV",
  "FN",
  "N",
  "NICKNAME",
  "EMAIL",
  "TEL",
  "URL",
  "IMPP",
  "ADR",
  "ORG",
  "TITLE",
  "ROLE",
  "NOTE",
  "CATEGORIES",
  "BDAY",
  "ANNIVERSARY",
  "PHOTO",
  "LOGO",
  "SOUND",
]);

interface DecodedLine {
  readonly line: VcfContentLine;
  /** With its escapes. */
  readonly value: string;
}

/** Reads one card. Its problems go with the contact, and into the list of warnings. */
export function parseRecord(
  { recordIndex, contentLines, isCutOff }: VcfRecordFrame,
  warnings: VcfWarning[],
): VcfContact {
  const diagnostics: VcfDiagnostic[] = [];
  const lines = readLines(contentLines, diagnostics);
  const decoded = lines.map((line): DecodedLine => ({ line, value: decodeValue(line, diagnostics) }));
  const byName = Map.groupBy(decoded, ({ line }) => line.nameCanonical);
  const valuesOf = (name: string) => byName.get(name) ?? [];
  const textsOf = (name: string) =>
    valuesOf(name).flatMap(({ value }) => unescapeTextValue(value).trim() || []);
  const channelsOf = (name: string) => valuesOf(name).map(toChannelValue);

  const name = valuesOf("N").at(-1);
  const structuredName = name ? parseStructuredName(name.value) : null;
  const fullName = textsOf("FN")[0] ?? null;
  const emails = channelsOf("EMAIL");
  const phones = channelsOf("TEL");
  const companies = valuesOf("ORG").flatMap(({ value }) => splitEscaped(value, ";").slice(0, 1));
  const displayName =
    [fullName, writeName(structuredName), companies[0], emails[0]?.value, phones[0]?.value].find(Boolean) ??
    `Contact ${recordIndex + 1}`;
  const versionDeclared = textsOf("VERSION").at(-1) ?? null;
  const versionInferred = inferVersion(versionDeclared, lines);
  if (fullName === null) {
    warnings.push({
      code: "VCF_MISSING_FN_FALLBACK_USED",
      message: `Record ${recordIndex + 1} missing FN; fallback display name used`,
      recordIndex,
      details: { fallbackDisplayName: displayName },
    });
  }
  if (versionDeclared === null || !SUPPORTED_VERSIONS.has(versionDeclared)) {
    const problem =
      versionDeclared === null
        ? `has no VERSION; inferred ${versionInferred}`
        : `declares unsupported VERSION=${versionDeclared}`;
    warnings.push({
      code: "VCF_UNRECOGNIZED_VERSION",
      message: `Record ${recordIndex + 1} ${problem}`,
      recordIndex,
      details: { declaredVersion: versionDeclared, inferredVersion: versionInferred },
    });
  }
  return {
    recordIndex,
    isCutOff,
    versionDeclared,
    versionInferred,
    fullName,
    displayName,
    structuredName,
    uid: textsOf("UID")[0] ?? null,
    fingerprint: buildContactFingerprint(lines),
    nicknames: valuesOf("NICKNAME").flatMap(({ value }) => splitEscaped(value, ",")),
    emails,
    phones,
    urls: channelsOf("URL"),
    impps: channelsOf("IMPP"),
    addresses: valuesOf("ADR").map(parseAddressValue),
    organizations: valuesOf("ORG").map(({ value }) => splitEscaped(value, ";").join(" / ")),
    titles: textsOf("TITLE"),
    roles: textsOf("ROLE"),
    notes: textsOf("NOTE"),
    categories: valuesOf("CATEGORIES").flatMap(({ value }) => splitEscaped(value, ",")),
    birthday: textsOf("BDAY").at(-1) ?? null,
    anniversary: textsOf("ANNIVERSARY").at(-1) ?? null,
    revision: textsOf("REV").at(-1) ?? null,
    photos: readPhotos(valuesOf("PHOTO")),
    logos: textsOf("LOGO"),
    sounds: textsOf("SOUND"),
    unknownProperties: decoded
      .filter(({ line }) => !KNOWN_PROPERTIES.has(line.nameCanonical))
      .map(toUnknownProperty),
    groups: [...new Set(lines.flatMap(({ group }) => group ?? []))],
    diagnostics,
    rawUnfoldedLines: contentLines.map(({ value }) => value),
  };
}

function readLines(
  contentLines: VcfRecordFrame["contentLines"],
  diagnostics: VcfDiagnostic[],
): VcfContentLine[] {
  const lines: VcfContentLine[] = [];
  for (const contentLine of contentLines) {
    const line = parseContentLine(contentLine.value, contentLine.lineNumber);
    if (line) lines.push(line);
    else if (!isEndOfData(contentLine.value, lines.at(-1))) {
      diagnostics.push(malformedLine("Could not parse content line, preserving in diagnostics", contentLine));
    }
  }
  return lines;
}

/** Phones leave an empty line behind a picture, as version 2.1 asks for. */
function isEndOfData(text: string, previous: VcfContentLine | undefined): boolean {
  if (text.trim() !== "" || !previous) return false;
  return /^b(?:ase64)?$/i.test(getFirstParamValue(previous.params, "ENCODING") ?? "");
}

function inferVersion(declared: string | null, lines: readonly VcfContentLine[]): string {
  if (declared !== null && SUPPORTED_VERSIONS.has(declared)) return declared;
  const hasParam = (name: string, value?: string) =>
    lines.some(({ params }) => {
      const first = getFirstParamValue(params, name);
      return first !== undefined && (value === undefined || first.toUpperCase() === value);
    });
  if (hasParam("ENCODING", "QUOTED-PRINTABLE") || hasParam("ENCODING", "BASE64")) return "2.1";
  return hasParam("PREF") || hasParam("MEDIATYPE") ? "4.0" : "3.0";
}

function toChannelValue({ line, value }: DecodedLine): VcfChannelValue {
  return { value: unescapeTextValue(value).trim(), ...describeLine(line) };
}

function parseAddressValue({ line, value }: DecodedLine): VcfAddress {
  const [poBox = "", extended = "", street = "", locality = "", region = "", postalCode = "", country = ""] =
    splitComponents(value);
  const parts = { poBox, extended, street, locality, region, postalCode, country };
  return { ...parts, ...describeLine(line), raw: unescapeTextValue(value) };
}

function describeLine({ params, group }: VcfContentLine) {
  return {
    types: getTypeValues(params),
    pref: getPrefValue(params),
    params: Object.fromEntries(
      params.map(({ nameCanonical, valuesRaw }) => [
        nameCanonical,
        valuesRaw.length === 1 ? valuesRaw[0]! : valuesRaw,
      ]),
    ),
    group,
  };
}

function parseStructuredName(text: string): VcfStructuredName {
  const [family = "", given = "", additional = "", prefix = "", suffix = ""] = splitComponents(text);
  return { prefix, given, additional, family, suffix };
}

function writeName(name: VcfStructuredName | null): string {
  if (!name) return "";
  const { prefix, given, additional, family, suffix } = name;
  return [prefix, given, additional, family, suffix].join(" ").replace(/\s+/g, " ").trim();
}

function readPhotos(lines: readonly DecodedLine[]): VcfPhotoCandidate[] {
  const photos: VcfPhotoCandidate[] = [];
  for (const { line, value } of lines) {
    const photo = parsePhotoCandidate(line, unescapeTextValue(value), photos.length + 1);
    if (photo) photos.push(photo);
  }
  return photos;
}

function toUnknownProperty({ line, value }: DecodedLine): VcfUnknownProperty {
  const { group, nameRaw, nameCanonical, params, valueRaw } = line;
  return { group, nameRaw, nameCanonical, params, valueRaw, valueDecoded: unescapeTextValue(value) };
}
