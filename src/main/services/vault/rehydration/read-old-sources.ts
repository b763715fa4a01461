import { DERIVED_DATASOURCE } from "../../../../../shared/augmentation/derived-sources.ts";
import { isKeptFolder } from "../../../database/vault/kept-datastore-folders.ts";
import { DATASOURCE_ALIASES } from "../../../features/import-v2/shared/datasource-aliases.ts";
import { type SourceNote, type SourceNotes, selectKept } from "../manifest/source-notes.ts";
import { LenientVaultReader } from "./lenient-vault-reader.ts";

/** What the old database called its sources. Projects and conversations know them by these numbers. */
export interface OldNumbers {
  /** By name. */
  readonly datasources: ReadonlyMap<string, number>;
  /** By GUID. */
  readonly datastores: ReadonlyMap<string, number>;
  /** The highest that a block ever had. Answers cite blocks by their numbers: none may come to mean another text. */
  readonly lastBlock?: number | undefined;
}

/** Of a source that is gone by the user's wish. */
export interface Deletion {
  readonly guid: string;
  readonly ctime: number;
  readonly deletedBlocks: number;
  readonly deletedRootBlocks: number;
  /** JSON text. */
  readonly metadata: string | null;
}

/** An imported source of which the vault's folder holds nothing that could be read. */
export interface UnpackagedSource {
  readonly guid: string;
  readonly datasourceName: string;
  readonly blockCount: number;
}

export interface OldSources {
  readonly numbers: OldNumbers;
  readonly notes: Omit<SourceNotes, "deletedDatastores">;
  readonly deletions: readonly Deletion[];
  readonly unpackaged: readonly UnpackagedSource[];
  /** The GUIDs of the datastores with what is written in projects. */
  readonly ofProjects: ReadonlySet<string>;
  /** The GUIDs of the datastores that have any block. */
  readonly filled: ReadonlySet<string>;
  /** The GUIDs of the datastores that were in the vault's folder already when it got this database. */
  readonly older: ReadonlySet<string>;
}

interface DatasourceRow {
  readonly _id: number;
  readonly name: string;
  readonly ai_access?: string;
}

/** The columns that came later are missing in the oldest vaults. */
interface DatastoreRow extends Pick<SourceNote, "guid" | "name" | "description" | "ctime" | "mtime"> {
  readonly _id: number;
  readonly status: string;
  readonly datasource: number;
  readonly source_domain?: string | null;
  readonly source_uri?: string | null;
  readonly ai_access?: string;
}

interface DeletionRow {
  readonly event_id: number;
  readonly datastore_guid?: string;
  readonly deleted_blocks: number;
  readonly deleted_root_blocks: number;
  readonly metadata?: string | null;
}

const NOTHING: OldSources = {
  numbers: { datasources: new Map(), datastores: new Map() },
  notes: { datastores: [], datasourceAiAccess: {} },
  deletions: [],
  unpackaged: [],
  ofProjects: new Set(),
  filled: new Set(),
  older: new Set(),
};

/** As far as the database can be read. The GUIDs are those of which the vault's folder holds an import. */
export function readOldSources(databasePath: string, packaged: ReadonlySet<string>): OldSources {
  const old = LenientVaultReader.open(databasePath);
  if (!old) return NOTHING;
  try {
    const datasources = [...old.readRows<DatasourceRow>("datasource")];
    const datastores = [...old.readRows<DatastoreRow>("datastore")];
    const sequences = [...old.readRows<{ name: string; seq: number }>("sqlite_sequence")];
    const settings = readSettings(old);
    const ofVault = [...old.readRows<{ key: string; value: string }>("vault_settings")];
    const projects = [...old.readRows<{ datastore_id: number }>("project", ["datastore_id"])];
    const projectDatastores = new Set(projects.map((project) => project.datastore_id));
    const ofProjects = new Set(
      datastores
        .filter(({ _id, source_domain: domain }) => projectDatastores.has(_id) || domain === "project")
        .map(({ guid }) => guid),
    );
    return {
      numbers: {
        datasources: new Map([
          ...datasources.map(({ name, _id }) => [DATASOURCE_ALIASES.get(name) ?? name, _id] as const),
          ...datasources.map(({ name, _id }) => [name, _id] as const),
        ]),
        datastores: new Map(datastores.map(({ guid, _id }) => [guid, _id])),
        lastBlock: sequences.find(({ name }) => name === "block")?.seq,
      },
      notes: {
        datastores: datastores.map((row) => toNote(row, settings.get(row._id) ?? {})),
        datasourceAiAccess: Object.fromEntries(
          datasources.map(({ name, ai_access: access = "allowed" }) => [name, access]),
        ),
      },
      deletions: listDeletions(old, datastores),
      unpackaged: listUnpackaged(
        old,
        datasources,
        datastores.filter(({ guid }) => !packaged.has(guid) && !ofProjects.has(guid)),
      ),
      ofProjects,
      filled: new Set(datastores.filter(({ _id }) => hasBlocks(old, _id)).map(({ guid }) => guid)),
      older: new Set(ofVault.filter(isKeptFolder).map(({ value }) => value)),
    };
  } finally {
    old.close();
  }
}

const hasBlocks = (old: LenientVaultReader, datastoreId: number): boolean =>
  old.count("(SELECT 1 FROM block WHERE datastore = ? LIMIT 1)", datastoreId) === 1;

/** Kept texts come back with what was written in projects. */
function listUnpackaged(
  old: LenientVaultReader,
  datasources: readonly DatasourceRow[],
  datastores: readonly DatastoreRow[],
): UnpackagedSource[] {
  const names = new Map(datasources.map(({ _id, name }) => [_id, name]));
  return datastores.flatMap(({ _id, guid, status, datasource }) => {
    const datasourceName = names.get(datasource);
    if (status !== "active" || datasourceName === undefined || datasourceName === DERIVED_DATASOURCE)
      return [];
    return { guid, datasourceName, blockCount: old.count("block WHERE datastore = ?", _id) ?? 0 };
  });
}

/** What is noted of the datastores, by their numbers. */
export function readSettings(old: LenientVaultReader): ReadonlyMap<number, Record<string, string>> {
  const keys = new Map(
    [...old.readRows<{ _id: number; key: string }>("datastore_metadata_keys")].map((row) => [
      row._id,
      row.key,
    ]),
  );
  const settings = new Map<number, Record<string, string>>();
  const notes = old.readRows<{ datastore: number; key: number; value: unknown }>("datastore_metadata");
  for (const { datastore, key, value } of notes) {
    const name = keys.get(key);
    if (name === undefined || typeof value !== "string") continue;
    settings.set(datastore, { ...settings.get(datastore), [name]: value });
  }
  return settings;
}

function toNote(row: DatastoreRow, settings: Record<string, string>): SourceNote {
  const { guid, name, description, ctime, mtime, ai_access: aiAccess = "allowed" } = row;
  const { source_domain: sourceDomain = null, source_uri: sourceUri = null } = row;
  const kept = selectKept(settings);
  return { guid, name, description, sourceDomain, sourceUri, aiAccess, ctime, mtime, settings: kept };
}

/** Also those that were still going on. */
function listDeletions(old: LenientVaultReader, datastores: readonly DatastoreRow[]): Deletion[] {
  const live = new Set(datastores.filter(({ status }) => status !== "deleting").map(({ guid }) => guid));
  const unfinished = datastores
    .filter(({ status }) => status === "deleting")
    .map(({ guid, name }) => toDeletion(guid, { metadata: JSON.stringify({ datastoreName: name }) }));
  const finished = [...old.readRows<DeletionRow>("event_delete")].map((row) => {
    const ctime = old.findRow<{ ctime: number }>("event", row.event_id, ["ctime"])?.ctime;
    return toDeletion(row.datastore_guid ?? "", {
      ...(ctime !== undefined && { ctime }),
      deletedBlocks: row.deleted_blocks,
      deletedRootBlocks: row.deleted_root_blocks,
      metadata: row.metadata ?? null,
    });
  });
  return [...finished, ...unfinished].filter(({ guid }) => guid !== "" && !live.has(guid));
}

export function toDeletion(guid: string, known: Partial<Deletion> = {}): Deletion {
  return { guid, ctime: Date.now(), deletedBlocks: 0, deletedRootBlocks: 0, metadata: null, ...known };
}
