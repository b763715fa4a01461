import type { SourceArchiveDescriptor } from "../framework/source-archive.ts";
import type { SourcePart } from "../framework/source-part.ts";
import { namesToArchive } from "./source-archive-files.ts";

/** The parts of a source of chosen files, or of a chosen folder, whose entries name it. */
export const partsOfFiles = (archive: SourceArchiveDescriptor | undefined): SourcePart[] =>
  archive ? namesToArchive(archive).map((sourceFile) => ({ sourceFile })) : [];
