import { basename } from "node:path";
import { IMPORTABLE_DATASOURCES } from "../../../../../../shared/datasources/datasources.ts";
import type { ImportInput, ImportSourceFile } from "../../../../../../shared/imports/import-input.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { DATASOURCE_ALIASES } from "../datasource-aliases.ts";
import { isRenamed } from "./file-matches.ts";
import { readNotedFiles } from "./noted-files.ts";
import { isReadFromCopy } from "./place-of.ts";

const FIND_DATASTORE = "SELECT _id AS id FROM datastore WHERE guid = ?";

/**
 * Copies in the archive bear the first names of their files. Where a file has got another one since, its calendar or address
 * book is called by that.
 */
export function nameCopies(input: ImportInput, vault: QueryConnection): ImportInput {
  const { source, datastoreId: guid } = input;
  if (!isReadFromCopy({ input }) || (source.type !== "file" && source.type !== "files")) return input;
  // Their importers go by the names in the archive.
  if (holdsDocuments(input.datasourceName)) return input;
  const datastore = vault.get<{ id: number }>(FIND_DATASTORE, guid);
  if (!datastore) return input;
  const paths = new Map(readNotedFiles(vault, datastore.id).map(({ name, path }) => [name, path]));
  const rename = <File extends ImportSourceFile>(file: File): File => {
    const ownName = basename(paths.get(file.name) ?? file.name);
    return isRenamed(file.name, ownName) ? { ...file, name: ownName } : file;
  };
  return {
    ...input,
    source: source.type === "file" ? rename(source) : { ...source, files: source.files.map(rename) },
  };
}

function holdsDocuments(datasourceName: string): boolean {
  const id = DATASOURCE_ALIASES.get(datasourceName);
  const datasource = IMPORTABLE_DATASOURCES.find((each) => each.id === id);
  return datasource?.importer.manifest.capabilities.includes("documents") === true;
}
