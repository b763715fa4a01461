import { sql } from "kysely";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { MAIL_CONDITION, MAIL_CONVERSATION } from "../../../database/vault/schema/vault-indexes.ts";

/** Where subjects alone tell what belongs together, "Hello" may do so for thousands. */
const MOST_MAILS = 500;

const MAIL = sql.raw(MAIL_CONDITION);
const CONVERSATION = sql.raw(MAIL_CONVERSATION);
const MESSAGE = sql`nullif(json_extract(metadata, '$.entity.properties.message_id'), '')`;

/** The ids of all mails of a mail's conversation, itself included, from whichever sources. */
export function listConversation(db: QueryConnection, blockId: number): readonly number[] {
  // Programs that name only the mail that is answered make a chain, which is followed in both directions.
  const query = sql<{ _id: number }>`
    WITH RECURSIVE mail(id, conversation, message) AS (
      SELECT _id, ${CONVERSATION}, ${MESSAGE} FROM block WHERE _id = ${blockId} AND ${MAIL}
      UNION
      SELECT _id, ${CONVERSATION}, ${MESSAGE} FROM mail CROSS JOIN block INDEXED BY idx_block_mail_conversation
        ON ${CONVERSATION} IN (mail.conversation, mail.message) WHERE ${MAIL}
      UNION
      SELECT _id, ${CONVERSATION}, ${MESSAGE} FROM mail CROSS JOIN block INDEXED BY idx_block_source_uid
        ON source_uid > mail.conversation || '-' AND source_uid < mail.conversation || '.' WHERE ${MAIL}
      LIMIT ${MOST_MAILS}
    )
    SELECT id AS _id FROM mail`;
  return db.all(query.compile(db.compose)).map(({ _id }) => _id);
}
