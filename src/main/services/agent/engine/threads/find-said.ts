import { type RawBuilder, sql } from "kysely";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { readInThread } from "../../../../database/queries/read-in-thread.ts";
import { searchWriting, type WrittenSearch } from "../../../search/full-text/written-search.ts";
import { messageContentToText } from "../../memory/history/summaries/message-content-to-text.ts";

export interface SaidPassage {
  readonly threadId: string;
  /** Missing where the conversation is called like that. */
  readonly messageId?: string;
  /** What stands around the first find. */
  readonly text: string;
  readonly saidAt: string;
}

interface Candidate {
  readonly threadId: string;
  readonly messageId: string | null;
  /** A message's as JSON. */
  readonly content: string;
  readonly saidAt: string;
}

/** Of what everybody says all the time, the latest is enough. */
const READ_CANDIDATES = 300;

/** What was said last about something in each of a vault's conversations, the latest first. */
export const findSaid = (
  memory: QueryConnection,
  vaultId: string,
  query: string,
  limit: number,
): Promise<SaidPassage[]> => searchWriting(query, (search) => findPassages(memory, vaultId, search, limit));

async function findPassages(
  memory: QueryConnection,
  vaultId: string,
  search: WrittenSearch,
  limit: number,
): Promise<SaidPassage[]> {
  const found = new Map<string, SaidPassage>();
  const known = new Set<string>();
  for (const candidate of await readInThread(memory, selectCandidates(vaultId, search))) {
    const { threadId, messageId, content, saidAt } = candidate;
    if (found.size >= limit) break;
    // A message leads further than the title.
    if (found.get(threadId)?.messageId || (found.has(threadId) && messageId === null)) continue;
    const text = search.takePassage(messageId === null ? content : messageContentToText(JSON.parse(content)));
    // What was branched off begins with the same messages.
    if (text === undefined || known.has(`${saidAt} ${text}`)) continue;
    known.add(`${saidAt} ${text}`);
    found.set(threadId, { threadId, text, saidAt, ...(messageId !== null && { messageId }) });
  }
  return [...found.values()];
}

const selectCandidates = (vaultId: string, search: WrittenSearch): RawBuilder<Candidate> => sql`
  WITH thread AS MATERIALIZED (
    SELECT id, title, status, updated_at FROM agent_threads WHERE vault_id IN (${vaultId}, ''))
  SELECT thread.id AS threadId, message.id AS messageId, message.content, message.created_at AS saidAt, status
  FROM thread CROSS JOIN agent_messages AS message ON message.thread_id = thread.id
  WHERE message.role IN ('user', 'assistant') AND ${search.mayBeIn(sql.ref("message.content")) ?? sql`true`}
  UNION ALL
  SELECT id, NULL, title, updated_at, status FROM thread WHERE ${search.mayBeIn(sql.ref("title")) ?? sql`true`}
  ORDER BY saidAt DESC, status LIMIT ${READ_CANDIDATES}`;
