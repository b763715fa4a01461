import { SINGLE_FILE_FORMATS } from "../../../../../shared/exports/export-format.ts";
import { contentOf } from "../../../features/import-v2/packages/resource-file-name.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import { TREE_FORMATS } from "../rendering/tree-formats.ts";
import type { ExportTempDatabase } from "../working-database/export-temp-database.ts";
import type { AttachedFiles, Belongings, Place } from "./find-missing.ts";

const IS_WRITTEN = "status = 'COMPLETED'";
const LIST_DOCUMENTS = `
  SELECT filename FROM source_blocks AS root LEFT JOIN export_queue ON root_block_id = root._id AND ${IS_WRITTEN}
  WHERE container IS NULL`;
const FIND_TABLE = `SELECT filename FROM export_queue WHERE ${IS_WRITTEN}`;
const LIST_FILES = `
  SELECT name, path FROM (SELECT DISTINCT name FROM stored_files) LEFT JOIN file_places USING (name)`;
const COUNT_ATTACHED = `
  SELECT filename AS document, count FROM (
    SELECT root_id, COUNT(DISTINCT name) AS count FROM stored_files GROUP BY root_id
  ) LEFT JOIN export_queue ON root_block_id = root_id AND ${IS_WRITTEN}`;
const LIST_UNREAD = "SELECT 1 FROM unread_files";

/** What was copied from the vault when the blocks were selected, with the places that it has got since. */
export function listBelongings({ input, targetFormat, tempDb }: ExportStageContext): Belongings {
  const documents = SINGLE_FILE_FORMATS.has(targetFormat) ? findTable(tempDb) : listDocuments(tempDb);
  const unread = tempDb.execute(LIST_UNREAD).map(() => []);
  // Tables tell of files without bringing them, and whoever wants a text alone gets none.
  if (SINGLE_FILE_FORMATS.has(targetFormat) || input.isWithoutFiles) return { documents, files: unread };
  return TREE_FORMATS[targetFormat]?.attachesFiles
    ? { documents, files: unread, attached: tempDb.execute<AttachedFiles>(COUNT_ATTACHED) }
    : { documents, files: [...unread, ...listFiles(tempDb)] };
}

/** All entries are in one. */
function findTable(tempDb: ExportTempDatabase): Place[] {
  if (tempDb.countRoots() === 0) return [];
  return [tempDb.execute<{ filename: string }>(FIND_TABLE)[0]?.filename];
}

/** One by one: there can be a million. */
const listDocuments = ({ raw }: ExportTempDatabase): Iterable<Place> =>
  raw.prepare<[], Place>(LIST_DOCUMENTS).pluck().iterate();

/** Files of one content share their places. */
function listFiles(tempDb: ExportTempDatabase): Iterable<readonly Place[]> {
  const files = tempDb.execute<{ name: string; path: Place }>(LIST_FILES);
  const byContent = Map.groupBy(files, ({ name }) => contentOf(name));
  return Array.from(byContent.values(), (places) => places.map(({ path }) => path));
}
