/*
 * Gives stored files their paths in the export and records them by stored name. When restoring,
 * the links in the texts claim paths first; these claims and the documents under resources/ are
 * then reserved before new names are given out there. Documents have to be in the working database
 * beforehand, as links are resolved from their paths.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { parseRecord } from "../../../../../../shared/values.ts";
import { contentOf } from "../../../../features/import-v2/packages/resource-file-name.ts";
import { listReferences } from "../../../../features/import-v2/plugins/markdown/references/references-in.ts";
import { nameStoredFile } from "../../packaging/name-stored-file.ts";
import { UniqueFileNames } from "../../packaging/unique-file-names.ts";
import type { StoredFile } from "../../selection/stored-files.ts";
import { placeOfLink } from "../../transform/place-of-link.ts";
import type { ExportTempDatabase } from "../../working-database/export-temp-database.ts";
import { findStoredName } from "./link-targets.ts";
import { type NamedFile, RestoredFiles } from "./restored-files.ts";

const FOLDER = "resources/";
/**
 * Beside MIN, SQLite fills the bare columns from the row with the lowest block_id, so a file's
 * name and type come from its first block.
 */
const LIST_FILES = `
  SELECT name, filename, mime_type, MIN(block_id) AS block_id FROM stored_files GROUP BY name ORDER BY block_id`;
const LIST_DOCUMENTS_BESIDE = "SELECT path FROM documents WHERE path LIKE 'resources/%'";
const LIST_BLOCKS = `
  SELECT content, metadata, path
  FROM (SELECT DISTINCT block_id, root_id FROM stored_files) AS file
    CROSS JOIN source_blocks ON _id = block_id CROSS JOIN documents ON documents.root_id = file.root_id
  ORDER BY block_id`;
const INSERT = "INSERT OR IGNORE INTO file_places (name, path) VALUES (?, ?)";

interface NamingBlock {
  readonly content: string;
  readonly metadata: string;
  /** Of its document. */
  readonly path: string;
}

/**
 * Decides where the stored files will lie, as texts have to know that. Notes that stay as they were find their files by
 * the links that they have: those are restored to where they lay, as far as that can be.
 */
export function planFilePlaces(
  tempDb: ExportTempDatabase,
  { isRestoring, movesTo }: { readonly isRestoring: boolean; readonly movesTo?: string | undefined },
): void {
  const files = tempDb.execute<StoredFile>(LIST_FILES);
  if (files.length === 0) return;
  const restored = isRestoring ? restoreFiles(tempDb) : new RestoredFiles();
  const names = new UniqueFileNames();
  const documents = tempDb.execute<{ path: string }>(LIST_DOCUMENTS_BESIDE).map(({ path }) => path);
  for (const place of [...documents, ...restored.places.keys()]) names.take(place);
  const insert = tempDb.raw.prepare(INSERT);
  for (const [place, name] of restored.places) insert.run(name, place);
  /** By what the files hold. */
  const places = new Map<string, string>();
  for (const file of files) {
    const { name } = file;
    // Skipped only if some link put the file in place and none failed to. If one of its links
    // couldn't be honoured, it also gets a place here, beside any restored one.
    if (restored.isFoundByAll(name)) continue;
    const content = contentOf(name);
    let place = places.get(content) ?? names.take(FOLDER + nameStoredFile(file));
    // What already lies in the target folder is unknown to the reserved names, so the disk is
    // asked, too. The loop relies on getting another name from each call.
    while (movesTo !== undefined && existsSync(join(movesTo, place))) {
      place = names.take(FOLDER + nameStoredFile(file));
    }
    places.set(content, place);
    insert.run(name, place);
  }
}

function restoreFiles(tempDb: ExportTempDatabase): RestoredFiles {
  const restored = new RestoredFiles();
  const named: NamedFile[] = [];
  for (const { content, metadata: json, path } of tempDb.raw
    .prepare<[], NamingBlock>(LIST_BLOCKS)
    .iterate()) {
    const metadata = parseRecord(json) ?? {};
    for (const written of listReferences({ content, metadata })) {
      const name = findStoredName(written, { content, metadata });
      if (name === undefined) continue;
      // A bare sea.png waits, as its place depends on which files the other links put under that
      // name. With a folder, as in img/sea.png, the place is claimed at once, and the first file
      // to claim it keeps it.
      if (written.isByName && !written.link.includes("/"))
        named.push({ storedName: name, link: written.link, notePath: path });
      else restored.restore(name, placeOfLink(written, path));
    }
  }
  restored.restoreNamed(named);
  return restored;
}
