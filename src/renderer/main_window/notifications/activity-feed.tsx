/*
 * Shows the latest events from the bus as a list, each with a sentence and its time.
 * `useBusEvents` holds the events; this component only turns them into text.
 */
import { SharedUiChannel } from "../../../../shared/channels/shared-ui.ts";
import { useBusEvents } from "../bridge/use-bus-events.ts";

const KEPT_EVENTS = 20;

/**
 * Looked up by the event's type. A type without an entry is shown by its raw name, so a missing
 * sentence doesn't hide the event.
 */
const descriptions: Readonly<Record<string, string>> = {
  CONVERSATION_CREATED: "A conversation began",
  CONVERSATION_DELETED: "A conversation was deleted",
  DATA_IMPORT_COMPLETED: "An import finished",
  DATASTORE_CREATED: "A source was added",
  PROMPT_CREATED: "A prompt was saved",
  "hitl:request-created": "The assistant asks for your approval",
  "hitl:request-responded": "You answered the assistant",
  "hitl:request-cancelled": "The assistant withdrew its question",
  "hitl:request-expired": "A question of the assistant expired",
};

/** What has happened since the window opened. */
export function ActivityFeed() {
  const [events] = useBusEvents(SharedUiChannel.ACTIVITY_FEED, KEPT_EVENTS);
  // Leaves out the heading and the frame too, not just the list.
  if (events.length === 0) return null;
  // `dateTime` gets the full moment in UTC, the visible text only hours and minutes in the user's
  // own format. `toISOString` throws on an invalid date, so each timestamp must be a valid one.
  return (
    <section aria-label="Activity" className="w-full max-w-md pb-8">
      <h2 className="mb-2 text-xs font-medium tracking-wide text-text-tertiary uppercase">Activity</h2>
      <ol className="divide-y divide-border-subtle rounded-lg border border-border-subtle bg-surface-1">
        {events.map((event) => (
          <li key={event.id} className="flex justify-between gap-4 px-4 py-2.5 text-sm">
            <span>{descriptions[event.type] ?? event.type}</span>
            <time
              className="text-text-tertiary tabular-nums"
              dateTime={new Date(event.timestamp).toISOString()}
            >
              {new Date(event.timestamp).toLocaleTimeString([], { hour: "2-digit", minute: "2-digit" })}
            </time>
          </li>
        ))}
      </ol>
    </section>
  );
}
