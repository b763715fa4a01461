import { IMPORTABLE_DATASOURCES } from "../../../../../../shared/datasources/datasources.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { readInThread } from "../../../../database/queries/read-in-thread.ts";
import { writeWithoutStalling } from "../../../../database/write-without-stalling.ts";

interface MissedPlace {
  readonly id: number;
  readonly place: string;
}

const KINDS = IMPORTABLE_DATASOURCES.filter(({ importer }) => importer.guide.mainFile?.isInUse);

const FIND_MISSED = `
  SELECT id, place FROM (
    SELECT _id AS id, source_uri AS known,
      (SELECT metadata ->> '$.sourceUri' FROM event_import
       WHERE datastore_guid = datastore.guid AND json_valid(metadata) ORDER BY event_id LIMIT 1) AS first,
      (SELECT metadata ->> '$.sourceUri' FROM event_update
       WHERE datastore_guid = datastore.guid AND json_valid(metadata)
         AND metadata ->> '$.scheduleTaskId' IS NULL
         AND ifnull(metadata ->> '$.trigger', '') NOT LIKE 'reprocess%'
       ORDER BY event_id DESC LIMIT 1) AS place
    FROM datastore WHERE source_domain IN (SELECT value FROM json_each(?)) AND status = 'active'
  )
  WHERE known = first AND place <> '' AND place <> known`;

/**
 * Earlier versions went on calling the old phone, computer or user's folder the place of a source that had long been
 * updated from another one. The history knows better.
 */
export async function followMissedPlaces(connect: () => QueryConnection): Promise<void> {
  const kinds = JSON.stringify(KINDS.map(({ id }) => id));
  const missed = await readInThread<MissedPlace>(connect(), FIND_MISSED, kinds);
  if (missed.length === 0) return;
  await writeWithoutStalling(connect, (vault) => {
    for (const { id, place } of missed) {
      vault.run("UPDATE datastore SET source_uri = ? WHERE _id = ?", place, id);
    }
  });
}
