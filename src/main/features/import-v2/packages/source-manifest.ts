/*
 * Describes an event package's copied source in a JSON file and gives the shape by which such a
 * file can be checked when read. `writeSourceManifest` joins what the descriptor says of the
 * source with what the copying reported, and `describeContent` adds the fields that belong to the
 * source's type. The type decides which optional fields are there, so `namesInArchive` switches on
 * it too and tolerates a missing field.
 */
import { join } from "node:path";
import { z } from "zod";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { SourceArchiveDescriptor } from "../framework/source-archive.ts";
import { SOURCE_MANIFEST_FILENAME } from "../shared/source-archive-files.ts";
import type { SourceArchiveResult } from "./source-archive-result.ts";

/**
 * The schema accepts a version that is any string, so parsing alone does not tell this version
 * from another.
 */
export const SOURCE_MANIFEST_SCHEMA_VERSION = "kestrune.source-manifest.v1";

const FileSchema = z.object({ name: z.string(), sizeBytes: z.number() });

/** What `data/` of an event package holds of the import's source. Which fields there are depends on the type. */
export const SourceManifestContentSchema = z.object({
  schemaVersion: z.string(),
  archivedAt: z.string(),
  importId: z.string(),
  datasourceName: z.string(),
  archive: z.object({
    totalSizeBytes: z.number(),
    containsEmbeddedMedia: z.boolean(),
    description: z.string().optional(),
    type: z.enum(["file", "archive", "files", "directory", "manifest"]),
    file: FileSchema.optional(),
    files: z.array(FileSchema).optional(),
    directory: z
      .object({
        name: z.string(),
        fileCount: z.number(),
        /** True when unreadable files or links were left out. */
        isPartial: z.boolean().optional(),
        /** By this checksum, two copies tell that they lack the same. */
        leftOut: z.string().optional(),
      })
      .optional(),
    rootPath: z.string().optional(),
    entries: z.array(z.looseObject({ kind: z.string(), sizeBytes: z.number().optional() })).optional(),
  }),
});
export type SourceManifest = z.infer<typeof SourceManifestContentSchema>;

/** What was chosen for the import, by the names under which its files or its folder were archived. */
export function namesInArchive({ type, file, files, directory }: SourceManifest["archive"]): string[] {
  // There is no default on purpose of the return type: a further value in the schema's enum needs
  // a case here, or strict compiling fails. A type whose field is missing gives an empty list, not
  // an error.
  switch (type) {
    case "file":
    case "archive":
      return file ? [file.name] : [];
    case "files":
      return files?.map(({ name }) => name) ?? [];
    case "directory":
      return directory ? [directory.name] : [];
    // A manifest has a root path and entries, but no name of a file or folder that was chosen.
    case "manifest":
      return [];
  }
}

export async function writeSourceManifest(
  info: SourceArchiveDescriptor,
  result: SourceArchiveResult,
  dataDir: string,
  importId: string,
  datasourceName: string,
  { fsApi, tempDb, logger }: PipelineContext,
): Promise<void> {
  // A missing description leaves the key out, while an empty one is kept. The content fields are
  // spread last and must not contain `type`, or they would replace the one set just before.
  const manifest: SourceManifest = {
    schemaVersion: SOURCE_MANIFEST_SCHEMA_VERSION,
    archivedAt: new Date().toISOString(),
    importId,
    datasourceName,
    archive: {
      totalSizeBytes: result.totalBytesCopied,
      containsEmbeddedMedia: info.containsEmbeddedMedia,
      ...(info.description !== undefined && { description: info.description }),
      type: info.type,
      ...describeContent(info, result),
    },
  };
  const path = join(dataDir, SOURCE_MANIFEST_FILENAME);
  await fsApi.writeFile(path, JSON.stringify(manifest, null, 2));
  // The effect is recorded once the file exists, under its full path, so that a rollback can find
  // and remove it.
  tempDb.recordEffectSync({
    effectType: "file_create",
    targetId: path,
    filePath: path,
    newState: { path, type: "source_manifest" },
  });
  logger.info("[SourceArchive] Source manifest written", { path });
}

function describeContent(
  info: SourceArchiveDescriptor,
  { fileCount, isPartial, leftOut }: SourceArchiveResult,
): Partial<SourceManifest["archive"]> {
  // File sizes come from the descriptor, whereas the number of files in a folder comes from the
  // result of the copying.
  switch (info.type) {
    case "file":
    case "archive":
      return { file: { name: info.file.name, sizeBytes: info.file.sizeBytes } };
    case "files":
      return { files: info.files.map(({ name, sizeBytes }) => ({ name, sizeBytes })) };
    case "directory":
      // A whole copy of 3 files gives just `name` and `fileCount: 3`, because spreading `false`
      // adds nothing. A partial one also gets `isPartial: true` and its checksum; an undefined
      // checksum vanishes in `JSON.stringify`.
      return { directory: { name: info.dirName, fileCount, ...(isPartial && { isPartial, leftOut }) } };
    case "manifest":
      return { rootPath: info.rootPath, entries: [...info.entries] };
    default:
      throw new Error("Unreachable: unknown source archive type");
  }
}
