import { z } from "zod";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { createQueryBuilderDatastoreMetadataKv } from "../../../../services/datastore/datastore-metadata-kv.ts";

export const SOURCE_FILES_KEY = "sourceFiles";

const NotedFileSchema = z.object({
  /** By which entries tell that they came from it (`sourceFile`), and under which the copies of the source have it. */
  name: z.string(),
  /** Where it was chosen last. */
  path: z.string(),
  /** The SHA-256 that it had then, in hexadecimal. "" for a folder, whose name ends with "/". */
  checksum: z.string(),
  /** Those of earlier files of this name. They only tell that these have come in. */
  earlierChecksums: z.array(z.string()).optional(),
});
export type NotedFile = Readonly<z.infer<typeof NotedFileSchema>>;

/** The files that a source was made of so far, and the folders from elsewhere. Its own folder is the place of the source. */
export function readNotedFiles(vault: QueryConnection, datastoreId: number): readonly NotedFile[] {
  const text = createQueryBuilderDatastoreMetadataKv(vault).read(datastoreId, SOURCE_FILES_KEY);
  return text === null ? [] : z.array(NotedFileSchema).parse(JSON.parse(text));
}

/** Others that are known already stay noted. */
export function noteFiles(vault: QueryConnection, datastoreId: number, files: readonly NotedFile[]): void {
  if (files.length === 0) return;
  const noted = new Map(readNotedFiles(vault, datastoreId).map((file) => [file.name, file]));
  for (const file of files) {
    const { checksum = "", earlierChecksums = [] } = noted.get(file.name) ?? {};
    const others = [...earlierChecksums, checksum].filter((each) => each !== "" && each !== file.checksum);
    noted.delete(file.name);
    noted.set(file.name, { ...file, ...(others.length > 0 && { earlierChecksums: [...new Set(others)] }) });
  }
  const text = JSON.stringify([...noted.values()]);
  createQueryBuilderDatastoreMetadataKv(vault).write(datastoreId, SOURCE_FILES_KEY, text);
}
