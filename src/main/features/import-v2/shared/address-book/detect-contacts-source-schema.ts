/*
 * Judges whether macOS and backup address books have the tables and columns that their readers
 * need. Each database is fingerprinted on its own, and a single finding is enough to make it
 * incompatible. The fingerprints are then folded into one verdict, in which one failing database
 * decides for the whole set. Errors are caught for each database, so a broken one doesn't hide
 * what is wrong with the others.
 */
import { basename } from "node:path";
import { fetchDataStrict } from "../../../../libs/fetch-data-strict.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import {
  createDefaultDetection,
  type SourceSchemaDetection,
} from "../../framework/source-schema-detection.ts";
import { readTableColumns } from "../sqlite-source/read-table-columns.ts";
import { buildUnknownFutureDetection, DETECTION_METHOD } from "../sqlite-source/schema-detections.ts";
import { createEmptySchemaFindings, type SchemaFindings } from "../sqlite-source/schema-findings.ts";

/**
 * The findings of a compatible database are empty lists.
 */
interface Fingerprint {
  readonly detection: SourceSchemaDetection;
  readonly findings: SchemaFindings;
}

/**
 * From the name of a table to the columns that it must have.
 */
type RequiredColumns = Readonly<Record<string, readonly string[]>>;

const FAMILY = "apple-contacts";
const MACOS_VERSION = "macos-addressbook";
const BACKUP_VERSION = "backup-addressbook";
const MIXED_VERSION = "mixed-addressbooks";
const MACOS_CONFIDENCE = 95;
const BACKUP_CONFIDENCE = 90;

/** What the readers ask for. */
const MACOS_COLUMNS: RequiredColumns = {
  ZABCDRECORD: [
    "Z_PK",
    "ZUNIQUEID",
    "ZFIRSTNAME",
    "ZLASTNAME",
    "ZORGANIZATION",
    "ZNICKNAME",
    "ZJOBTITLE",
    "ZDEPARTMENT",
    "ZCREATIONDATE",
    "ZMODIFICATIONDATE",
  ],
  ZABCDPHONENUMBER: ["Z_PK", "ZOWNER", "ZFULLNUMBER", "ZLABEL"],
  ZABCDEMAILADDRESS: ["Z_PK", "ZOWNER", "ZADDRESS", "ZLABEL"],
};
const BACKUP_COLUMNS: RequiredColumns = {
  ABPerson: [
    "ROWID",
    "First",
    "Middle",
    "Last",
    "Organization",
    "Nickname",
    "JobTitle",
    "Department",
    "CreationDate",
    "ModificationDate",
  ],
  ABMultiValue: ["UID", "record_id", "property", "value", "label"],
  ABMultiValueLabel: ["value"],
};
/**
 * The register spells its entities in mixed case and without the Z that the table names above
 * begin with.
 */
const REQUIRED_ENTITIES = ["ABCDRecord", "ABCDPhoneNumber", "ABCDEmailAddress"];

/** Whether all of these databases are address books that we can read. It never fails. */
export function detectContactsSourceSchema({
  macosDbPaths,
  backupDbPaths,
}: {
  readonly macosDbPaths: readonly string[];
  readonly backupDbPaths: readonly string[];
}): Fingerprint {
  const candidates = [
    ...macosDbPaths.map((path) => fingerprintCandidate(path, fingerprintMacOSAddressBook)),
    ...backupDbPaths.map((path) => fingerprintCandidate(path, fingerprintBackupAddressBook)),
  ];
  const [first] = candidates;
  // Without any path the answer stays open: compatible is null here, not false.
  if (!first) return { detection: createDefaultDetection(FAMILY), findings: createEmptySchemaFindings() };
  // Anything but true counts as a failure, and only the findings of such databases are passed on.
  const unknown = candidates.filter(({ detection }) => detection.compatible !== true);
  if (unknown.length > 0) {
    return {
      detection: buildUnknownFutureDetection(FAMILY),
      findings: mergeFindings(unknown.map(({ findings }) => findings)),
    };
  }
  const versions = new Set(candidates.map(({ detection }) => detection.version));
  // Mac stores come first among the candidates, so a mixed set takes its other fields from one of
  // them. The lowest confidence holds for all: 95 and 90 give 90.
  const detection = {
    ...first.detection,
    version: versions.size > 1 ? MIXED_VERSION : first.detection.version,
    confidence: Math.min(...candidates.map(({ detection: { confidence } }) => confidence)),
  };
  return { detection, findings: createEmptySchemaFindings() };
}

/**
 * The file name goes in front of each finding, because the merged lists no longer tell which
 * database an entry came from.
 */
function fingerprintCandidate(path: string, fingerprint: (path: string) => Fingerprint): Fingerprint {
  const name = `[${basename(path)}] `;
  // A failure to open or query becomes a finding here, and this is what keeps
  // detectContactsSourceSchema from throwing.
  try {
    const { detection, findings } = fingerprint(path);
    return { detection, findings: prefixFindings(findings, name) };
  } catch (error) {
    const corroborationFailures = [`${name}database unreadable: ${messageOf(error)}`];
    return {
      detection: buildUnknownFutureDetection(FAMILY),
      findings: { ...createEmptySchemaFindings(), corroborationFailures },
    };
  }
}

function fingerprintMacOSAddressBook(path: string): Fingerprint {
  const corroborationFailures = collectCoreDataCorroborationFailures(path);
  const findings = { ...collectStructuralFindings(path, MACOS_COLUMNS), corroborationFailures };
  return judge(findings, MACOS_VERSION, MACOS_CONFIDENCE);
}

/**
 * No register is looked up here, so the verdict rests on tables and columns alone.
 */
function fingerprintBackupAddressBook(path: string): Fingerprint {
  const findings = { ...collectStructuralFindings(path, BACKUP_COLUMNS), corroborationFailures: [] };
  return judge(findings, BACKUP_VERSION, BACKUP_CONFIDENCE);
}

function judge(findings: SchemaFindings, version: string, confidence: number): Fingerprint {
  // This goes over the lists by value, so a list added to SchemaFindings later would count as
  // well.
  if (Object.values(findings).some((found) => found.length > 0)) {
    return { detection: buildUnknownFutureDetection(FAMILY), findings };
  }
  return {
    detection: { family: FAMILY, version, confidence, method: DETECTION_METHOD, compatible: true },
    findings,
  };
}

function collectStructuralFindings(path: string, requiredColumns: RequiredColumns) {
  const missingTables: string[] = [];
  const missingColumns: string[] = [];
  for (const [table, required] of Object.entries(requiredColumns)) {
    const columns = readTableColumns(path, table);
    // Every table has row numbers, whether it names them or not.
    const missing = required.filter((column) => column !== "ROWID" && !columns.has(column));
    // No columns at all means that the table is missing. It is then told once, without naming each
    // of its columns too. A table that lacks only ZNICKNAME gives "ZABCDRECORD.ZNICKNAME".
    if (columns.size === 0) missingTables.push(table);
    else missingColumns.push(...missing.map((column) => `${table}.${column}`));
  }
  return { missingTables, missingColumns };
}

/** Core Data keeps a register of what it stores. */
function collectCoreDataCorroborationFailures(path: string): string[] {
  // This has to come first, since the query below would fail without the table.
  if (readTableColumns(path, "Z_PRIMARYKEY").size === 0) return ["Z_PRIMARYKEY table missing"];
  const rows = fetchDataStrict<{ Z_NAME: string }>(
    { query: "SELECT Z_NAME FROM Z_PRIMARYKEY", label: "schema probe (Z_PRIMARYKEY entity names)" },
    path,
  );
  const names = new Set(rows.map(({ Z_NAME }) => Z_NAME));
  // The names are compared exactly, upper and lower case included.
  return REQUIRED_ENTITIES.filter((name) => !names.has(name)).map(
    (name) => `Z_PRIMARYKEY missing entity ${name}`,
  );
}

/**
 * With the prefix "[b.abcddb] ", a missing ZABCDPHONENUMBER becomes "[b.abcddb] ZABCDPHONENUMBER".
 */
function prefixFindings(findings: SchemaFindings, prefix: string): SchemaFindings {
  const label = (texts: readonly string[]) => texts.map((text) => prefix + text);
  return {
    missingTables: label(findings.missingTables),
    missingColumns: label(findings.missingColumns),
    corroborationFailures: label(findings.corroborationFailures),
  };
}

/**
 * Entries keep the order of the databases within each list. They need their prefixes before they
 * get here.
 */
function mergeFindings(all: readonly SchemaFindings[]): SchemaFindings {
  return {
    missingTables: all.flatMap(({ missingTables }) => missingTables),
    missingColumns: all.flatMap(({ missingColumns }) => missingColumns),
    corroborationFailures: all.flatMap(({ corroborationFailures }) => corroborationFailures),
  };
}
