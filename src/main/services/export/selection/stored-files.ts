import type { ExportTempDatabase } from "../working-database/export-temp-database.ts";

/**
 * A file that a block of the export names, and that the vault has stored or an import has left in its place. The table
 * `stored_files` lists all of them, and `file_places` says where they come to lie in the exported folder. Notes for
 * Evernote hold their files within them, and tables have none.
 */
export interface StoredFile {
  readonly block_id: number;
  /** Of the document that has the block. */
  readonly root_id: number;
  /** By which `createStoredFileFinder` finds it: the SHA-256 of its bytes, with an ending. */
  readonly name: string;
  /** As people know it. */
  readonly filename: string | null;
  readonly mime_type: string | null;
}

const STORED_FILE = /^res:\/\/(?:[^/]*\/)*([0-9a-f]{64}(?:\.[^./\\]*)?)$/i;

/** The name under which the vault stores the file at this address, if it does. */
export const storedNameIn = (address: string): string | undefined => STORED_FILE.exec(address)?.[1];

// Contacts don't tell what their photos are called.
const LIST = `
  INSERT OR IGNORE INTO stored_files (block_id, root_id, name, filename, mime_type)
  SELECT block_id, root_id, name, filename, mime_type FROM (
    SELECT block._id AS block_id, root_id, stored_name(file.value ->> '$.entity_properties.resource_uri') AS name,
      coalesce(
        nullif(file.value ->> '$.entity_properties.filename', ''), file.value ->> '$.entity_properties.file_name',
        IIF(metadata ->> '$.entity.type' = 'Contact', 'Photo of ' || content, NULL)
      ) AS filename,
      file.value ->> '$.entity_properties.mime_type' AS mime_type
    FROM source_blocks AS block
    CROSS JOIN json_each(IIF(json_valid(metadata), metadata, '{}'), '$.component_entities') AS file
    WHERE instr(metadata, '"resource_uri":"res://')
  ) WHERE name IS NOT NULL`;

/** To be called once all blocks are selected. */
export function listStoredFiles({ raw }: ExportTempDatabase): void {
  raw.function("stored_name", { deterministic: true }, (uri) => storedNameIn(String(uri)) ?? null);
  raw.prepare(LIST).run();
}
