import { fetchDataStrict } from "../../../../../libs/fetch-data-strict.ts";
import {
  createDefaultDetection,
  type SourceSchemaDetection,
} from "../../../framework/source-schema-detection.ts";
import { readTableColumns } from "../../../shared/sqlite-source/read-table-columns.ts";
import {
  buildUnknownFutureDetection,
  DETECTION_METHOD,
} from "../../../shared/sqlite-source/schema-detections.ts";
import {
  createEmptySchemaFindings,
  type SchemaFindings,
} from "../../../shared/sqlite-source/schema-findings.ts";
import { parseSingleTableSelect, SQL_QUERIES } from "./messages-queries.ts";

type ColumnsByTable = Readonly<Record<string, readonly string[]>>;

/** The databases that the importer can read. */
export interface MessagesDbSchemaProfile {
  readonly family: string;
  readonly requiredColumns: ColumnsByTable;
  /** Those that the older generation lacks. */
  readonly markerColumns: ColumnsByTable;
  readonly legacyVersion: string;
  readonly legacyConfidence: number;
  readonly legacyCompatible: boolean;
  readonly modernVersion: string;
}

/** What is looked at of a database to tell its generation. */
export interface MessagesDbProbe {
  /** Empty for a table that is missing. */
  readonly tableColumns: ReadonlyMap<string, ReadonlySet<string>>;
  readonly hasPropertiesTable: boolean;
  readonly propertiesTableMalformed: boolean;
  readonly clientVersion?: string | undefined;
}

export interface MessagesDbVerdict {
  readonly detection: SourceSchemaDetection;
  readonly findings: SchemaFindings;
}

export const PROPERTIES_TABLE_MISSING = "properties-table-missing";
export const PROPERTIES_TABLE_MALFORMED = "properties-table-malformed";

const PROPERTIES_TABLE = "_SqliteDatabaseProperties";
const CLIENT_VERSION = {
  query: `SELECT value FROM ${PROPERTIES_TABLE} WHERE key = '_ClientVersion'`,
  label: `schema probe (${PROPERTIES_TABLE} client version)`,
};

const requiredColumns: ColumnsByTable = Object.fromEntries(
  Object.values(SQL_QUERIES).map((statement) => {
    const { table, columns } = parseSingleTableSelect(statement);
    return [table, columns];
  }),
);

/** Of each table, the last column that it had in 2015. Later versions have added those behind it. */
const LAST_OLD_COLUMN: Readonly<Record<string, string>> = {
  chat: "successful_query",
  message: "message_source",
  handle: "uncanonicalized_id",
  attachment: "total_bytes",
  chat_message_join: "message_id",
};

export const MESSAGES_PROFILE: MessagesDbSchemaProfile = {
  family: "apple-messages",
  requiredColumns,
  markerColumns: Object.fromEntries(
    Object.entries(LAST_OLD_COLUMN).map(([table, last]) => {
      const columns = requiredColumns[table]!;
      return [table, columns.slice(columns.indexOf(last) + 1)];
    }),
  ),
  legacyVersion: "legacy",
  legacyConfidence: 80,
  legacyCompatible: true,
  modernVersion: "modern",
};

/** Tells the generation of a database. One that can't be read gets no verdict: reading its tables will say why. */
export function detectMessagesDbSchema(dbPath: string, profile: MessagesDbSchemaProfile): MessagesDbVerdict {
  try {
    const tables = new Set([...Object.keys(profile.requiredColumns), ...Object.keys(profile.markerColumns)]);
    const tableColumns = new Map([...tables].map((table) => [table, readTableColumns(dbPath, table)]));
    return classifyMessagesDb({ tableColumns, ...readDatabaseProperties(dbPath) }, profile);
  } catch {
    return { detection: createDefaultDetection(profile.family), findings: createEmptySchemaFindings() };
  }
}

export function readDatabaseProperties(dbPath: string): Omit<MessagesDbProbe, "tableColumns"> {
  const columns = readTableColumns(dbPath, PROPERTIES_TABLE);
  const hasPropertiesTable = columns.size > 0;
  const propertiesTableMalformed = hasPropertiesTable && !(columns.has("key") && columns.has("value"));
  if (!hasPropertiesTable || propertiesTableMalformed)
    return { hasPropertiesTable, propertiesTableMalformed };
  const [row] = fetchDataStrict<{ value: string | null }>(CLIENT_VERSION, dbPath);
  return { hasPropertiesTable, propertiesTableMalformed, clientVersion: row?.value ?? undefined };
}

export function classifyMessagesDb(
  { tableColumns, hasPropertiesTable, propertiesTableMalformed, clientVersion }: MessagesDbProbe,
  profile: MessagesDbSchemaProfile,
): MessagesDbVerdict {
  const { family, requiredColumns, markerColumns } = profile;
  const refuse = (findings: Partial<SchemaFindings>): MessagesDbVerdict => ({
    detection: buildUnknownFutureDetection(family),
    findings: { ...createEmptySchemaFindings(), ...findings },
  });

  const missingTables = Object.keys(requiredColumns).filter((table) => !tableColumns.get(table)?.size);
  if (missingTables.length > 0) return refuse({ missingTables });
  if (!hasPropertiesTable || propertiesTableMalformed) {
    return refuse({
      corroborationFailures: [hasPropertiesTable ? PROPERTIES_TABLE_MALFORMED : PROPERTIES_TABLE_MISSING],
    });
  }

  const missing = Object.entries(requiredColumns).flatMap(([table, columns]) =>
    columns.filter((column) => !tableColumns.get(table)!.has(column)).map((column) => ({ table, column })),
  );
  const missingColumns = missing.map(({ table, column }) => `${table}.${column}`);
  const found = { family, method: DETECTION_METHOD };
  if (missing.length === 0) {
    const confidence = clientVersion === undefined ? 90 : 95;
    return {
      detection: { ...found, version: profile.modernVersion, confidence, compatible: true },
      findings: createEmptySchemaFindings(),
    };
  }
  if (!missing.every(({ table, column }) => markerColumns[table]?.includes(column)))
    return refuse({ missingColumns });
  return {
    detection: {
      ...found,
      version: profile.legacyVersion,
      confidence: profile.legacyConfidence,
      compatible: profile.legacyCompatible,
    },
    findings: { ...createEmptySchemaFindings(), missingColumns },
  };
}
