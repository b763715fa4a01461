import type { ImporterDescriptor } from "../../../../../shared/datasources/datasource-descriptor.ts";
import { IMPORTABLE_DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import { hasPlace } from "../../../../../shared/datasources/has-place.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import { DATASOURCE_ALIASES } from "../shared/datasource-aliases.ts";
import { deriveSourcePlace } from "../shared/derive-datastore-source-uri.ts";
import { areFilesNamed, isFromPiece } from "../shared/source-files/earlier-source.ts";

/**
 * From where somebody has a source read, there everybody reads it from then on: schedules, the form and the list of what
 * was found on this computer. Whatever runs by itself follows, and never leads.
 */
export function noteSourcePlace(vault: QueryConnection, context: PipelineContext): void {
  const { input, refs } = context;
  const importer = IMPORTABLE_DATASOURCES.find(({ id }) => id === refs.datasourceName)?.importer;
  if (!importer || !isUpdateByHand(input) || refs.isReparseMode) return;
  const isFolderOfDocuments = areFilesNamed(context) && input.source.type === "directory";
  if (!hasPlace(importer) && !isFolderOfDocuments) return;
  const path = deriveSourcePlace(input);
  if (!path) return;
  const datastore = vault.get<{ place: string | null; kind: string }>(
    "SELECT source_uri AS place, source_domain AS kind FROM datastore WHERE _id = ?",
    refs.datastoreId,
  );
  // A project's folder belongs to the project.
  if (!datastore || DATASOURCE_ALIASES.get(datastore.kind) !== refs.datasourceName) return;
  const isOfProgram = importer.guide.mainFile?.isInUse === true;
  if (isFromPiece(context) || (!isOfProgram && isFileOfFolder(input, datastore.place, importer))) return;
  vault.run("UPDATE datastore SET source_uri = ? WHERE _id = ?", path, refs.datastoreId);
}

/** Whoever repairs a source has its copies read, or what is taken for the original. */
function isUpdateByHand({ importType, metadata }: PipelineContext["input"]): boolean {
  return importType === "manual" && !metadata?.trigger?.startsWith("reprocess");
}

/** Whether a single document was chosen for a source that was made of a folder, or of several files. */
function isFileOfFolder(
  { source, metadata }: PipelineContext["input"],
  known: string | null,
  { supportedTypes }: ImporterDescriptor,
): boolean {
  if (source.type === "directory" && metadata?.originalSourceUri === undefined) return false;
  return ![...supportedTypes, "zip"].some((type) => known?.toLowerCase().endsWith(`.${type}`));
}
