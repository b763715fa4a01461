import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { readInThread } from "../../../database/queries/read-in-thread.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";

interface EarlierDatastore {
  readonly guid: string;
  /** Whether another one has a block of the same name. */
  readonly isShared: 0 | 1;
}

// Those that pass for having embedded something, from before each datastore had vectors of its own.
const EARLIER_JOB = `
  augmentation_type = 'embedding' AND status = 'completed' AND error_summary IS NULL AND json_valid(config_json)
  AND json_extract(config_json, '$.modelKey') = ? AND created_at > ?
  AND json_extract(config_json, '$.isByDatastore') IS NULL`;

const SHARES_NAMES = `EXISTS (
  SELECT 1 FROM block AS own INDEXED BY idx_block_datastore_source_uid
  CROSS JOIN block AS other INDEXED BY idx_block_source_uid ON other.source_uid = own.source_uid
  WHERE own.datastore = datastore._id AND other._id <> own._id AND other.datastore <> own.datastore)`;

/**
 * Blocks of the same name in several datastores once had a single vector, that of the last one. Has these datastores gone
 * through again, once: what has a vector of its own keeps it.
 */
export async function oweSharedVectors(
  connect: () => QueryConnection,
  ...parameters: readonly [modelKey: string, vectorsSince: number]
): Promise<void> {
  const earlier = await readInThread<EarlierDatastore>(
    connect(),
    `SELECT guid, ${SHARES_NAMES} AS isShared FROM datastore
      WHERE guid IN (SELECT datastore_guid FROM augmentation_jobs WHERE ${EARLIER_JOB})`,
    ...parameters,
  );
  if (earlier.length === 0) return;
  const list = (datastores: readonly EarlierDatastore[]) =>
    JSON.stringify(datastores.map(({ guid }) => guid));
  const shared = earlier.filter(({ isShared }) => isShared);
  await writeWithoutStalling(connect, (vault) => {
    const update = (change: string, guids: string) =>
      vault.run(
        `UPDATE augmentation_jobs SET ${change}
          WHERE ${EARLIER_JOB} AND datastore_guid IN (SELECT value FROM json_each(?))`,
        ...[...parameters, guids],
      );
    update("error_summary = 'Some texts shared their vectors with another source'", list(shared));
    update("config_json = json_set(config_json, '$.isByDatastore', json('true'))", list(earlier));
  });
}
