import type { QueryConnection } from "../../database/connection/query-connection.ts";
import { findPassagesWithin } from "../vault-query/documents/queries/read-passages.ts";
import type { ReadingScope } from "./reading-scope.ts";
import { findHiddenBlocks, readFinds } from "./visible-blocks.ts";
import { findHiddenDatastores } from "./visible-datastores.ts";

/** What a question names by ids. */
export interface NamedThings {
  readonly datastoreIds: readonly number[];
  readonly projectIds: readonly number[];
  readonly blockIds: readonly number[];
}

interface NamedThingsRequest extends NamedThings {
  readonly reader: ReadingScope;
}

const THINGS = {
  datastore: "SELECT _id AS id, _id AS datastore FROM datastore",
  project: "SELECT _id AS id, datastore_id AS datastore FROM project",
  block: "SELECT _id AS id, datastore FROM block",
};

/**
 * Those that aren't there for the reader, whether they are hidden or don't exist. A reader knows of the places in which the
 * searches of its project have found something.
 */
export function findMissingThings(
  db: QueryConnection,
  { datastoreIds, projectIds, blockIds, reader }: NamedThingsRequest,
): NamedThings {
  const hidden = findHiddenDatastores(db.raw, reader);
  const hiddenBlocks = findHiddenBlocks(db.raw, reader, blockIds);
  const findMissing = (
    thing: keyof typeof THINGS,
    ids: readonly number[],
    isHidden: (id: number, datastore: number) => boolean,
  ) => {
    const sql = `${THINGS[thing]} WHERE _id IN (SELECT value FROM json_each(?))`;
    const rows = db.all<{ id: number; datastore: number }>(sql, JSON.stringify(ids));
    const there = new Set(rows.filter((row) => !isHidden(row.id, row.datastore)).map(({ id }) => id));
    return ids.filter((id) => !there.has(id));
  };
  return {
    datastoreIds: findMissing(
      "datastore",
      datastoreIds,
      (id) => hidden.has(id) && readFinds(db.raw, reader, [id]).blocks.length === 0,
    ),
    projectIds: findMissing("project", projectIds, (_id, datastore) => hidden.has(datastore)),
    blockIds: findMissing(
      "block",
      blockIds,
      (id) => hiddenBlocks.has(id) && findPassagesWithin(db, reader, id).length === 0,
    ),
  };
}
