import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { listDatastoreFolders } from "../../../database/vault/kept-datastore-folders.ts";
import { VAULT_DATA_ENTRIES } from "../vault-data-folder.ts";
import { writeDescription } from "./write-description.ts";

const SourceNoteSchema = z.object({
  guid: z.string(),
  name: z.string(),
  description: z.string(),
  sourceDomain: z.string().nullable(),
  sourceUri: z.string().nullable(),
  aiAccess: z.string(),
  ctime: z.number(),
  mtime: z.number(),
  /** What its next import has to know. */
  settings: z.record(z.string(), z.string()),
});
export type SourceNote = z.infer<typeof SourceNoteSchema>;

const SourceNotesSchema = z.object({
  datastores: z.array(SourceNoteSchema),
  /** By the name of the datasource. */
  datasourceAiAccess: z.record(z.string(), z.string()),
  /** GUIDs of sources that are gone by the user's wish, while their files are still there. */
  deletedDatastores: z.array(z.string()).default([]),
});
export type SourceNotes = z.infer<typeof SourceNotesSchema>;

/** Others tell of the last import only, or hold for the database that they stand in. */
const KEPT_SETTINGS =
  /^(icon|import\.settings|filesystemScanOptions|readwise\w+|sourceFiles|contractVersion|localAiSync\.\w+)$/;

const SELECT_DATASTORES = `
  SELECT guid, name, description, source_domain AS sourceDomain, source_uri AS sourceUri, ai_access AS aiAccess,
    ctime, mtime,
    (SELECT json_group_object(kept.key, note.value) FROM datastore_metadata AS note
     JOIN datastore_metadata_keys AS kept ON kept._id = note.key
     WHERE note.datastore = datastore._id AND typeof(note.value) = 'text') AS settings
  FROM datastore ORDER BY _id`;

const notesPath = (dataFolder: string) => join(dataFolder, VAULT_DATA_ENTRIES.sources);

/** What only the database knew of the vault's sources when it was last asked. */
export async function readSourceNotes(dataFolder: string): Promise<SourceNotes> {
  try {
    return SourceNotesSchema.parse(JSON.parse(await readFile(notesPath(dataFolder), "utf8")));
  } catch {
    return { datastores: [], datasourceAiAccess: {}, deletedDatastores: [] };
  }
}

/**
 * Writes down, beside the event packages, how the vault's sources are called and used, so that a vault that is rebuilt
 * from its folder has them as they were. Sources that a new database does not know stay as they were noted.
 */
export async function saveSourceNotes(dataFolder: string, vault: QueryConnection): Promise<void> {
  const rows = vault.all<Omit<SourceNote, "settings"> & { readonly settings: string }>(SELECT_DATASTORES);
  const datasources = vault.all<{ name: string; ai_access: string }>(
    "SELECT name, ai_access FROM datasource",
  );
  const deleted = vault.all<{ guid: string }>("SELECT datastore_guid AS guid FROM event_delete");
  const older = await readSourceNotes(dataFolder);
  const known = new Set(rows.map(({ guid }) => guid));
  const folders = new Set(await listDatastoreFolders(dataFolder));
  const deletedGuids = new Set([...older.deletedDatastores, ...deleted.map(({ guid }) => guid)]);
  const isDeletedProject = ({ guid, sourceDomain }: SourceNote) =>
    sourceDomain === "project" && deletedGuids.has(guid);
  const notes: SourceNotes = {
    datastores: [
      ...older.datastores.filter(
        (note) => !known.has(note.guid) && folders.has(note.guid) && !isDeletedProject(note),
      ),
      ...rows.map((row) => ({ ...row, settings: selectKept(JSON.parse(row.settings)) })),
    ],
    datasourceAiAccess: {
      ...older.datasourceAiAccess,
      ...Object.fromEntries(datasources.map(({ name, ai_access }) => [name, ai_access])),
    },
    deletedDatastores: [...deletedGuids].filter((guid) => !known.has(guid) && folders.has(guid)),
  };
  await writeDescription(notesPath(dataFolder), notes);
}

/** For sources that are deleted with their vault, from a folder in which another vault has some, too. */
export async function forgetSourceNotes(
  dataFolder: string,
  isForgotten: (guid: string) => boolean,
): Promise<void> {
  const { datastores, datasourceAiAccess, deletedDatastores } = await readSourceNotes(dataFolder);
  await writeDescription(notesPath(dataFolder), {
    datastores: datastores.filter(({ guid }) => !isForgotten(guid)),
    datasourceAiAccess,
    deletedDatastores: deletedDatastores.filter((guid) => !isForgotten(guid)),
  });
}

/** Of all that is noted of a datastore. */
export function selectKept(settings: Readonly<Record<string, string>>): Record<string, string> {
  return Object.fromEntries(Object.entries(settings).filter(([key]) => KEPT_SETTINGS.test(key)));
}
