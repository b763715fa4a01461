import { fetchDataStrict } from "../../../../../libs/fetch-data-strict.ts";
import { messageOf } from "../../../../../libs/message-of.ts";
import type { PluginContext } from "../../../framework/plugin-context.ts";
import {
  createDefaultDetection,
  type SourceSchemaDetection,
} from "../../../framework/source-schema-detection.ts";
import type { NoteStoreColumns } from "./notes-queries.ts";

const FAMILY = "apple-notes";

/** Without these, notes would lose their text, their place or their files. Whatever else is missing counts as empty. */
export const CORE_NOTESTORE_COLUMNS = [
  "Z_PK",
  "Z_ENT",
  "ZIDENTIFIER",
  "ZTITLE1",
  "ZTITLE2",
  "ZFOLDER",
  "ZPARENT",
  "ZNOTEDATA",
  "ZNOTE",
  "ZCREATIONDATE3",
  "ZMODIFICATIONDATE1",
  "ZMARKEDFORDELETION",
  "ZISPASSWORDPROTECTED",
  "ZTYPEUTI",
  "ZMEDIA",
  "ZFILENAME",
  "ZMERGEABLEDATA1",
] as const;

const NEEDED_ENTITIES = ["ICNote", "ICFolder"] as const;

/** Tells which generation of Notes wrote the database, and whether it can be read. */
export function detectNotesDbSchema(
  dbPath: string,
  readColumns: () => NoteStoreColumns,
  { logger }: Pick<PluginContext, "logger">,
): SourceSchemaDetection {
  try {
    const columns = readColumns();
    const missingCoreColumns = CORE_NOTESTORE_COLUMNS.filter((name) => !columns.has(name));
    if (missingCoreColumns.length > 0) {
      const tablePresent = columns.size > 0;
      logger.warn("[Apple Notes] Unrecognized NoteStore schema", {
        dbPath,
        tablePresent,
        missingCoreColumns,
      });
      return detection("unknown-future", 70, false);
    }
    const disagreements = findEntityMapDisagreements(dbPath);
    if (disagreements.length > 0) {
      const message = "[Apple Notes] Z_PRIMARYKEY entity map disagrees with the plugin Z_ENT constants";
      logger.warn(message, { dbPath, disagreements });
      return detection("unknown-future", 70, false);
    }
    return columns.has("ZISHIDDENNOTECONTAINER")
      ? detection("notestore-macos26", 95, true)
      : detection("notestore-macos27", 90, true);
  } catch (error) {
    logger.warn("[Apple Notes] Source schema detection failed", { dbPath, error: messageOf(error) });
    return createDefaultDetection(FAMILY);
  }
}

/** The numbers of the kinds of rows differ from version to version, so only a missing kind is one. */
export function findEntityMapDisagreements(dbPath: string): string[] {
  const rows = fetchDataStrict<{ Z_NAME: string }>(
    {
      label: "schema probe (Z_PRIMARYKEY entity map)",
      query: "SELECT Z_NAME FROM Z_PRIMARYKEY WHERE Z_NAME IN (?, ?)",
      parameters: NEEDED_ENTITIES,
    },
    dbPath,
  );
  return NEEDED_ENTITIES.filter((name) => !rows.some(({ Z_NAME }) => Z_NAME === name)).map(
    (name) => `${name} row is missing from Z_PRIMARYKEY`,
  );
}

const detection = (version: string, confidence: number, compatible: boolean): SourceSchemaDetection => ({
  family: FAMILY,
  version,
  confidence,
  method: "schema-introspection",
  compatible,
});
