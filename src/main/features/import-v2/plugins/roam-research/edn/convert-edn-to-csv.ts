import { pipeline } from "node:stream/promises";
import type { PluginContext } from "../../../framework/plugin-context.ts";
import { toCsvLine } from "../../../packages/csv-line.ts";
import { buildRoamCsvFromEdn, type RoamTable, type RoamTableRow } from "./build-roam-csv-from-edn.ts";
import { ROAM_CSV_HEADER } from "./roam-csv-table.ts";

/** Fewer pieces mean less waiting for the disk. */
const PIECE_BYTES = 1024 * 1024;
/** A longer text would need fresh memory each time, which takes ten times as long. */
const MAX_TEXT_LENGTH = 32 * 1024;
/** Rows are made while earlier ones are being written. */
const MAX_WAITING_BYTES = 1024 * 1024;

export interface ConvertedBackup extends RoamTable {
  readonly csvPath: string;
}

/** Writes the table of a backup into the import's temporary folder. */
export async function convertEdnToCsv(sourcePath: string, context: PluginContext): Promise<ConvertedBackup> {
  const { fsApi, logger, cancellationToken } = context;
  const tempDir = fsApi.getTempDir();
  const name = fsApi.basename(sourcePath);
  if (!/\.edn$/i.test(name)) throw new Error(`Input path must end in .edn: ${name}`);
  const csvPath = fsApi.join(tempDir, name.replace(/\.edn$/i, ".csv"));
  logger.debug("Reading EDN for in-process conversion", { sourcePath, tempDir });

  const table = await buildRoamCsvFromEdn(readChunks());
  await fsApi.mkdir(tempDir);
  const output = fsApi.createWriteStream(csvPath, { highWaterMark: MAX_WAITING_BYTES });
  await pipeline(writeLines(table.rows, cancellationToken), output);
  if (!(await fsApi.exists(csvPath))) throw new Error(`CSV file was not created: ${csvPath}`);
  logger.debug("EDN to CSV conversion complete", { csvPath, ...table.stats });
  return { csvPath, ...table };

  async function* readChunks(): AsyncGenerator<Uint8Array> {
    for await (const piece of fsApi.readPieces(sourcePath, PIECE_BYTES)) {
      cancellationToken.throwIfCancelled();
      yield piece;
    }
  }
}

function* writeLines(
  rows: Iterable<RoamTableRow>,
  cancellationToken: PluginContext["cancellationToken"],
): Generator<string> {
  let lines = toCsvLine(ROAM_CSV_HEADER);
  for (const { row } of rows) {
    lines += toCsvLine(ROAM_CSV_HEADER.map((column) => row[column]));
    if (lines.length < MAX_TEXT_LENGTH) continue;
    yield lines;
    lines = "";
    cancellationToken.throwIfCancelled();
  }
  yield lines;
}
