import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { SourceArchiveDescriptor } from "../framework/source-archive.ts";
import type { SourceArchiveResult } from "./source-archive-result.ts";

/** Keeps a copy of an import's source in `data/` of its event package. Only a required copy fails the import. */
export async function copySourceArchive(
  _info: SourceArchiveDescriptor | null | undefined,
  _dataDir: string,
  _importId: string,
  _datasourceName: string,
  _context: PipelineContext,
): Promise<SourceArchiveResult | undefined> {
  throw new Error("Not written yet");
}
