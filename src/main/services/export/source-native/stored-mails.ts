import type { QueryConnection } from "../../../database/connection/query-connection.ts";

/** The mails of a datastore, as far as the messages themselves are stored with them. */
export interface StoredMails {
  /** In the order of the source. */
  readonly blockIds: readonly number[];
  readonly missingCount: number;
}

export interface StoredMail {
  readonly sourceUid: string;
  /** The message as it came, in base64. */
  readonly rawContent: string;
}

const RAW_CONTENT = "IIF(json_valid(block.metadata), nullif(block.metadata ->> '$.rawContent', ''), NULL)";

const FIND_MAILS = `
  SELECT block._id AS id, ${RAW_CONTENT} IS NOT NULL AS isStored
  FROM block JOIN datastore ON datastore._id = block.datastore
  WHERE datastore.guid = ? AND block.is_entry = 1
  ORDER BY block.sequence, block._id`;

const READ_MAILS = `
  SELECT source_uid AS sourceUid, ${RAW_CONTENT} AS rawContent
  FROM json_each(?) AS wanted JOIN block ON block._id = wanted.value
  ORDER BY wanted.key`;

/** To be done in a thread: it reads all that is known of each mail. */
export function findStoredMails(vault: QueryConnection, datastoreGuid: string): StoredMails {
  const mails = vault.all<{ id: number; isStored: number }>(FIND_MAILS, datastoreGuid);
  const stored = mails.filter(({ isStored }) => isStored);
  return { blockIds: stored.map(({ id }) => id), missingCount: mails.length - stored.length };
}

export function readStoredMails(vault: QueryConnection, blockIds: readonly number[]): StoredMail[] {
  return vault.all<StoredMail>(READ_MAILS, JSON.stringify(blockIds));
}
