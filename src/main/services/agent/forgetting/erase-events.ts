import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import { deleteEvents } from "../../event-store/delete-events.ts";
import type { ForgottenThread } from "../memory/threads/forgotten-threads.ts";

// That the user let a program read the vault is also true without the conversation in which they were asked.
const OF_AGENTS = "type LIKE 'agent.%' AND type NOT LIKE 'agent.external.consent.%'";

const OF_THREAD = [
  "refs, '$.threadId'",
  "data, '$.threadId'",
  "data, '$.receipt.threadId'",
  "data, '$.context.threadId'",
]
  .map(
    (place) => `
      SELECT seq FROM events WHERE json_extract(${place}) = @threadId AND timestamp <= @forgottenAt
        AND ${OF_AGENTS}`,
  )
  .join(" UNION ");

const RUNS_OF_THREAD = `
  SELECT DISTINCT json_extract(refs, '$.executionId') AS id FROM events
  WHERE json_extract(refs, '$.threadId') = @threadId AND timestamp <= @forgottenAt
    AND type LIKE 'agent.%' AND json_extract(refs, '$.executionId') IS NOT NULL`;

const EVENTS = `
  SELECT seq FROM events WHERE correlation IN (SELECT value FROM json_each(@runIds)) UNION ${OF_THREAD}`;

const DELETE_OPERATIONS = "DELETE FROM operations WHERE correlation IN (SELECT value FROM json_each(?))";

/** Runs that the application did not live to see through have no other record. */
export function listRunsInEvents(
  connection: QueryConnection,
  { threadId, forgottenAt }: ForgottenThread,
): string[] {
  return connection.all<{ id: string }>(RUNS_OF_THREAD, { threadId, forgottenAt }).map(({ id }) => id);
}

/** Deletes what the event store tells of a conversation and its runs. */
export async function eraseEvents(connect: () => QueryConnection, thread: ForgottenThread): Promise<void> {
  const forgotten = { ...thread, runIds: JSON.stringify(thread.runIds) };
  await deleteEvents(connect, connect().all(EVENTS, forgotten));
  await writeWithoutStalling(connect, (connection) => connection.run(DELETE_OPERATIONS, forgotten.runIds));
}

/** Deletes what the event store tells of all conversations. */
export async function eraseEventsOfAgents(connect: () => QueryConnection): Promise<void> {
  await deleteEvents(connect, connect().all(`SELECT seq FROM events WHERE ${OF_AGENTS}`));
  await writeWithoutStalling(connect, (connection) =>
    connection.run("DELETE FROM operations WHERE type LIKE 'agent.%'"),
  );
}
