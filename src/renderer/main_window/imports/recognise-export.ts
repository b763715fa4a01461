import type { ExportOwner, RecognisedExport } from "../../../../shared/imports/recognition.ts";
import type { Importer } from "./importers.ts";
import type { FolderContents } from "./look-into-folder.ts";

export interface FoundExport extends RecognisedExport {
  readonly owner?: ExportOwner;
  /** Of a folder that is imported whatever lies in it. */
  readonly folderContents?: FolderContents;
}

/** Whether a person made the folder, rather than a service that handed out an export. */
export const isOwnFolder = ({ isDirectory }: FoundExport, { guide }: Pick<Importer, "guide">): boolean =>
  isDirectory && !guide.mainFile;

/** People name their folders after what they put there; an export has whatever name its service gave it. */
export function nameOfSource(
  found: FoundExport | undefined,
  importer: Pick<Importer, "name" | "guide" | "supportsDirectory">,
): string {
  const isPackedFolder = found?.isPacked && importer.supportsDirectory && !importer.guide.mainFile;
  if (isPackedFolder) return nameWithoutEnding(found.name);
  const name = found && isOwnFolder(found, importer) ? found.name : found?.folderName;
  return name || importer.name;
}

export const nameWithoutEnding = (name: string): string => name.replace(/(?<=.)\.[^.]+$/, "");

/** A path as people paste it: with quotes around it, or as an address. */
export function cleanPath(text: string): string {
  const path = text.trim().replace(/^(["'])(.*)\1$/, "$2");
  if (!path.startsWith("file://")) return path;
  try {
    return decodeURIComponent(path.slice("file://".length)).replace(/^\/(?=[a-z]:)/i, "");
  } catch {
    return path;
  }
}

/** The file's or folder's own name. */
export const nameOfPath = (path: string): string => path.split(/[\\/]/).findLast(Boolean) ?? path;

export const isWholePath = (path: string): boolean => /^(\/|\\\\|[a-z]:[/\\])/i.test(path);
