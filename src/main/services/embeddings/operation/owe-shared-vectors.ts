import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { readInThread } from "../../../database/queries/read-in-thread.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import { BLANKS, hasText } from "../runner/has-text.ts";

// Those that pass for having embedded something, from before each datastore had vectors of its own.
const EARLIER_JOB = `
  augmentation_type = 'embedding' AND status = 'completed' AND error_summary IS NULL AND json_valid(config_json)
  AND json_extract(config_json, '$.modelKey') = ? AND created_at > ?
  AND json_extract(config_json, '$.isByDatastore') IS NULL`;

const COUNT_TEXTS = `
  SELECT guid, (
    SELECT count(*) FROM block INDEXED BY idx_block_datastore
    WHERE block.datastore = datastore._id AND ${hasText("block")}) AS textCount
  FROM datastore WHERE guid IN (SELECT value FROM json_each(@guids))`;

/**
 * Blocks of the same name in several datastores once had a single vector, which went with any of them. Has the datastores
 * that have fewer vectors than texts gone through again, once: what has a vector of its own keeps it. `countVectors` answers
 * nothing where vectors don't tell whose they are.
 */
export async function oweSharedVectors(
  connect: () => QueryConnection,
  countVectors: () => Promise<ReadonlyMap<string, number> | null>,
  ...parameters: readonly [modelKey: string, vectorsSince: number]
): Promise<void> {
  const earlier = await readInThread<{ guid: string }>(
    connect(),
    `SELECT DISTINCT datastore_guid AS guid FROM augmentation_jobs WHERE ${EARLIER_JOB}`,
    ...parameters,
  );
  const vectorCounts = earlier.length > 0 ? await countVectors() : null;
  // Without any, those of the semantic database are still to be taken over.
  if (!vectorCounts?.size) return;
  const guids = JSON.stringify(earlier.map(({ guid }) => guid));
  const named = { guids, blanks: BLANKS };
  const datastores = await readInThread<{ guid: string; textCount: number }>(connect(), COUNT_TEXTS, named);
  const lacking = datastores.filter(({ guid, textCount }) => textCount > (vectorCounts.get(guid) ?? 0));
  await writeWithoutStalling(connect, (vault) => {
    const update = (change: string, ofDatastores: string) =>
      vault.run(
        `UPDATE augmentation_jobs SET ${change}
          WHERE ${EARLIER_JOB} AND datastore_guid IN (SELECT value FROM json_each(?))`,
        ...parameters,
        ofDatastores,
      );
    const lackingGuids = JSON.stringify(lacking.map(({ guid }) => guid));
    update("error_summary = 'Some texts shared their vectors with another source'", lackingGuids);
    update("config_json = json_set(config_json, '$.isByDatastore', json('true'))", guids);
  });
}
