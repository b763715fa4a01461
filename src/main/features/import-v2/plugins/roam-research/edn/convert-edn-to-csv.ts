import { pipeline } from "node:stream/promises";
import type { PluginContext } from "../../../framework/plugin-context.ts";
import { createCsvStringifier } from "../../../shared/csv.ts";
import { buildRoamCsvFromEdn } from "./build-roam-csv-from-edn.ts";
import { ROAM_CSV_HEADER } from "./roam-csv-table.ts";

const CHUNK_BYTES = 4 * 1024 * 1024;

/** Writes the table of a backup into the import's temporary folder, and returns its path. */
export async function convertEdnToCsv(sourcePath: string, context: PluginContext): Promise<string> {
  const { fsApi, logger, cancellationToken } = context;
  const tempDir = fsApi.getTempDir();
  const name = fsApi.basename(sourcePath);
  if (!/\.edn$/i.test(name)) throw new Error(`Input path must end in .edn: ${name}`);
  const csvPath = fsApi.join(tempDir, name.replace(/\.edn$/i, ".csv"));
  logger.debug("Reading EDN for in-process conversion", { sourcePath, tempDir });

  const { rows, stats } = await buildRoamCsvFromEdn(readChunks());
  await fsApi.mkdir(tempDir);
  await pipeline(rows, createCsvStringifier(ROAM_CSV_HEADER), fsApi.createWriteStream(csvPath));
  if (!(await fsApi.exists(csvPath))) throw new Error(`CSV file was not created: ${csvPath}`);
  logger.debug("EDN to CSV conversion complete", { csvPath, ...stats });
  return csvPath;

  async function* readChunks(): AsyncGenerator<Uint8Array> {
    for await (const chunk of fsApi.createReadStream(sourcePath, { highWaterMark: CHUNK_BYTES })) {
      cancellationToken.throwIfCancelled();
      yield chunk;
    }
  }
}
