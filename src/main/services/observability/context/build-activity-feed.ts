/*
 * Merges the steps and messages of a conversation into one list ordered by time. One step can
 * yield several events, a model call and its tools, and the total counts them all.
 */
import type Database from "better-sqlite3";
import type { ThreadActivityFeed } from "../../../../../shared/observability/thread-activity-feed.ts";
import { queryThreadTitle } from "../metrics/query-thread.ts";
import { queryMessageEvents, queryStepEvents } from "./activity-rows.ts";
import { messageToActivityEvent } from "./message-to-activity-event.ts";
import { stepToActivityEvents } from "./step-to-activity-events.ts";

/** Without a database, nothing was said yet. */
export function buildActivityFeed(db: Database.Database | undefined, threadId: string): ThreadActivityFeed {
  const events = db
    ? [
        ...queryStepEvents(db, threadId).flatMap(stepToActivityEvents),
        ...queryMessageEvents(db, threadId).map(messageToActivityEvent),
      ]
    : [];
  // The sort is stable, so tool calls stay behind the model call whose timestamp they share, and
  // steps go before messages of the same time. A timestamp that cannot be parsed counts as 0 and
  // comes first, since NaN would upset the comparison.
  return {
    threadId,
    threadTitle: db ? queryThreadTitle(db, threadId) : "",
    events: events
      .map((event) => ({ event, time: Date.parse(event.timestamp) || 0 }))
      .sort((one, other) => one.time - other.time)
      .map(({ event }) => event),
    totalCount: events.length,
    lastUpdated: new Date().toISOString(),
  };
}
