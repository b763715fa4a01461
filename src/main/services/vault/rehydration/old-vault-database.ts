import { existsSync } from "node:fs";
import Database from "better-sqlite3";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { CURRENT_VAULT_SCHEMA_VERSION } from "../../../database/vault/schema/vault-schema-version.ts";
import { messageOf } from "../../../libs/message-of.ts";

/** What the old database called its sources. Projects and conversations know them by these numbers. */
export interface OldNumbers {
  /** By name. */
  readonly datasources: ReadonlyMap<string, number>;
  /** By GUID. */
  readonly datastores: ReadonlyMap<string, number>;
  /** The highest that a block ever had. Answers cite blocks by their numbers: none may come to mean another text. */
  readonly lastBlock?: number | undefined;
}

const logger = OTelLoggerFactory.getLogger("kestrune.services.vault.rehydration");

const OF_PROJECTS = "SELECT _id FROM old.datastore WHERE source_domain = 'project'";

/** Each after those that it refers to. None of them refers to blocks by their numbers. Saved searches run again. */
const TABLES_OF_PROJECTS = ["project", "project_member", "project_scope_rule"];

const TABLES_OF_COLLECTIONS = [
  "vault_collection",
  "vault_collection_item",
  "vault_context_package",
  "vault_context_package_job",
  "vault_context_package_artifact",
  "vault_context_package_chunk",
];

/** Nothing where it can't be read. */
export function readOldNumbers(path: string): OldNumbers {
  const nothing = { datasources: new Map(), datastores: new Map() };
  if (!existsSync(path)) return nothing;
  let old: Database.Database | undefined;
  try {
    old = new Database(path, { readonly: true });
    const read = (sql: string) => new Map(old!.prepare<[], [string, number]>(sql).raw().all());
    return {
      datasources: read("SELECT name, _id FROM datasource"),
      datastores: read("SELECT guid, _id FROM datastore"),
      lastBlock: read("SELECT name, seq FROM sqlite_sequence").get("block"),
    };
  } catch (error) {
    logger.info("The old database can't tell the numbers of its sources", { path, error: messageOf(error) });
    return nothing;
  } finally {
    old?.close();
  }
}

/**
 * Takes over what no import brings back: projects with what is written in them, collections and packages. Of a damaged
 * database, it takes what can still be read; of an older one, what has had the same form since. Nobody may write to either
 * of them.
 */
export function takeOverFromOldDatabase(path: string, oldPath: string): void {
  const raw = new Database(path);
  const vault = new QueryConnection(raw);
  const takeOver = (what: string, copy: () => void) => {
    try {
      vault.transaction(copy);
    } catch (error) {
      logger.warn(`The vault's ${what} stay in the old database`, { oldPath, error: messageOf(error) });
    }
  };
  try {
    raw.pragma("foreign_keys = ON");
    raw.prepare("ATTACH ? AS old").run(oldPath);
    if (Number(raw.pragma("old.user_version", { simple: true })) > CURRENT_VAULT_SCHEMA_VERSION) return;
    takeOver("projects", () => {
      copyDocuments(vault);
      for (const table of TABLES_OF_PROJECTS) copyRows(vault, table);
    });
    takeOver("collections", () => {
      for (const table of TABLES_OF_COLLECTIONS) copyRows(vault, table);
      copyRows(vault, "vault_collection_project", "project_id IN (SELECT _id FROM main.project)");
    });
  } catch (error) {
    logger.warn("Projects and collections stay in the old database", { oldPath, error: messageOf(error) });
  } finally {
    raw.close();
  }
}

function copyDocuments(vault: QueryConnection): void {
  copyRows(
    vault,
    "datasource",
    `_id IN (SELECT datasource FROM old.datastore WHERE _id IN (${OF_PROJECTS}))`,
  );
  copyRows(vault, "datastore", `_id IN (${OF_PROJECTS})`);
  vault.run(
    "INSERT OR IGNORE INTO datastore_metadata_keys (key) SELECT key FROM old.datastore_metadata_keys",
  );
  vault.run(
    `INSERT INTO datastore_metadata (datastore, key, value)
     SELECT note.datastore, fresh._id, note.value FROM old.datastore_metadata AS note
     JOIN old.datastore_metadata_keys AS kept ON kept._id = note.key
     JOIN main.datastore_metadata_keys AS fresh ON fresh.key = kept.key
     WHERE note.datastore IN (${OF_PROJECTS})`,
  );
  copyDocumentBlocks(vault);
}

/** Reads no imported block, since one of them may be damaged, unless it is the index that is. */
function copyDocumentBlocks(vault: QueryConnection): void {
  for (const { _id } of vault.all<{ _id: number }>(OF_PROJECTS)) {
    const copy = (column: string) => copyRows(vault, "block", `${column} = ?`, _id);
    try {
      copy("datastore");
    } catch {
      // The plus keeps SQLite from using the index.
      copy("+datastore");
    }
  }
}

function copyRows(
  vault: QueryConnection,
  table: string,
  condition = "true",
  ...parameters: readonly unknown[]
): void {
  const columns = vault
    .all<{ name: string }>("SELECT name FROM pragma_table_info(?, 'main')", table)
    .map(({ name }) => name)
    .join(", ");
  vault.run(
    `INSERT INTO main.${table} (${columns}) SELECT ${columns} FROM old.${table} WHERE ${condition}`,
    ...parameters,
  );
}
