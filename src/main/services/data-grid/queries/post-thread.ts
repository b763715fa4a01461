import { sql } from "kysely";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { ANSWERED_POST, POST_REPLY_CONDITION } from "../../../database/vault/schema/vault-indexes.ts";

const MOST_POSTS = 500;

const ANSWERED = sql.raw(ANSWERED_POST);
const IS_REPLY = sql.raw(POST_REPLY_CONDITION);

/** The ids of all posts of a source that answer each other, with the one that was asked for. */
export function listThread(db: QueryConnection, blockId: number): readonly number[] {
  // The plus takes the column's type from the id: with it, SQLite would read all replies of the source.
  const query = sql<{ _id: number }>`
    WITH RECURSIVE post(id, source, uid, answered) AS (
      SELECT _id, datastore, source_uid, ${ANSWERED} FROM block WHERE _id = ${blockId} AND json_valid(metadata)
      UNION
      SELECT _id, datastore, source_uid, ${ANSWERED}
      FROM post CROSS JOIN block INDEXED BY idx_block_datastore_source_uid
        ON datastore = post.source AND source_uid = post.answered WHERE json_valid(metadata)
      UNION
      SELECT _id, datastore, source_uid, ${ANSWERED}
      FROM post CROSS JOIN block INDEXED BY idx_block_post_reply
        ON datastore = post.source AND ${ANSWERED} = +post.uid WHERE ${IS_REPLY}
      LIMIT ${MOST_POSTS}
    )
    SELECT id AS _id FROM post`;
  return db.all(query.compile(db.compose)).map(({ _id }) => _id);
}
