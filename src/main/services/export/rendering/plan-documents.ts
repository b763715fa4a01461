/*
 * Fixes the path of each document, then those of the stored files, before rendering starts. Roots
 * are read in pieces and handed one by one to a path function, which remembers what it gave out,
 * so the order of the roots matters. Notes that go back to Markdown get paths made for notes;
 * others get paths built from folders and the extension of the format.
 */
import { SINGLE_FILE_FORMATS } from "../../../../../shared/exports/export-format.ts";
import { chunksOf } from "../../../libs/chunks-of.ts";
import { UniqueFileNames } from "../packaging/unique-file-names.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import { isSameFormat } from "../transform/format-aliases.ts";
import type { FolderRow, RootRow } from "../working-database/rows.ts";
import { DocumentPaths } from "./document-paths.ts";
import { generateNotePath } from "./generate-note-path.ts";
import { planFilePlaces } from "./links/plan-file-places.ts";
import { PageTitles } from "./page-titles.ts";
import { TREE_FORMATS } from "./tree-formats.ts";

const MARKDOWN = "markdown";
const ROAM = "roam-json";
const NATIVE_FORMAT = "kestrune";
const ROOTS_AT_ONCE = 500;

/** Decides where all will lie. Texts link to documents and files, so that has to be known before any is written. */
export async function planDocuments(context: ExportStageContext): Promise<void> {
  const { tempDb, targetFormat, input } = context;
  // Documents from an earlier run are kept, as planning again would add them twice.
  if (SINGLE_FILE_FORMATS.has(targetFormat) || tempDb.hasDocuments()) return;
  const { artifactLayout = "per-root" } = input.options.markdownProjection ?? {};
  const isNote = isWrittenAsItWas(context);
  const isGrouped = targetFormat === MARKDOWN && !isNote && artifactLayout !== "per-root";
  const keepsPlaces = isNote && !input.isSingleDocument;
  // Both belong in one transaction: if documents were stored without the file places, the check
  // above would skip the files on the next run.
  await tempDb.inOneTransaction(async () => {
    // Documents go first, since planning the files reads their paths. Grouped Markdown gets none
    // here, but its files are still planned.
    if (!isGrouped) await placeDocuments(context, keepsPlaces ? createNotePaths() : createPaths(context));
    if (!TREE_FORMATS[targetFormat]?.attachesFiles)
      planFilePlaces(tempDb, { isRestoring: keepsPlaces, movesTo: input.movesTo });
  });
}

async function placeDocuments(
  { tempDb, targetFormat }: ExportStageContext,
  findPath: (root: RootRow) => string,
): Promise<void> {
  // One instance serves all pieces, or titles could repeat between them.
  const titles = targetFormat === ROAM ? new PageTitles() : undefined;
  for (const ids of chunksOf(await tempDb.getRootBlockIds(), ROOTS_AT_ONCE)) {
    const documents = tempDb
      .getRoots(ids)
      .map((root) => ({ root_id: root._id, path: findPath(root), title: titles?.take(root) }));
    tempDb.insertDocuments(documents);
  }
}

/** What was Markdown already goes back as it was. */
export function isWrittenAsItWas(context: ExportStageContext): boolean {
  return context.targetFormat === MARKDOWN && isSameFormat(getEffectiveSourceFormat(context), MARKDOWN);
}

/**
 * What the selection tells wins, unless it is empty or the native format; then the format of the
 * context counts. Needs the selection to be made already.
 */
export function getEffectiveSourceFormat(context: ExportStageContext): string {
  const { sourceFormat } = context.require("sourceSelection");
  return sourceFormat && sourceFormat !== NATIVE_FORMAT ? sourceFormat : context.sourceFormat;
}

function createNotePaths(): (root: RootRow) => string {
  const names = new UniqueFileNames();
  // Counts on through all pieces, not from 0 in each.
  let position = 0;
  return (root) => names.take(generateNotePath(root, position++));
}

function createPaths(context: ExportStageContext): (root: RootRow) => string {
  const { input, targetFormat } = context;
  const isPerEntry = input.options.documentPer === "entry";
  const folders = isPerEntry ? listFolders(context) : [];
  const keepsNotePaths = isPerEntry && context.tempDb.countRoots() > 1;
  const paths = new DocumentPaths(folders, TREE_FORMATS[targetFormat]?.extension ?? "", keepsNotePaths);
  return (root) => paths.take(root);
}

function listFolders({ tempDb, targetFormat, input }: ExportStageContext): FolderRow[] {
  const folders = tempDb.getFolders();
  // Only a single outermost folder can be dropped or lose its name; with none or several, the list
  // is returned as it is.
  const [outermost, ...others] = folders.filter(({ container }) => container === null);
  if (!outermost || others.length > 0) return folders;
  const isOfOneEntry = outermost.name === null && folders.length === 1 && tempDb.countRoots() === 1;
  if (isOfOneEntry) return [];
  // The package has a folder of that name already.
  const isRepeated = targetFormat === MARKDOWN && outermost.name === input.datastoreName;
  // With roots outside of the folders, the outermost one keeps its name, so that its content stays
  // apart from them.
  if (!isRepeated || tempDb.hasRootsOutsideOfFolders()) return folders;
  return folders.map((folder) => (folder === outermost ? { ...folder, name: null } : folder));
}
