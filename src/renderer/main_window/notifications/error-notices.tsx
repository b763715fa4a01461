/*
 * Stacks error events in a corner of the window, each with a button that dismisses it by its id.
 * The text comes from `messageOf`, which copes with data of unknown shape.
 */
import { X } from "lucide-react";
import { SharedUiChannel } from "../../../../shared/channels/shared-ui.ts";
import { type PushedEvent, useBusEvents } from "../bridge/use-bus-events.ts";

const SHOWN_NOTICES = 3;

/** Errors of the main part, until they are dismissed. */
export function ErrorNotices() {
  const [events, dismiss] = useBusEvents(SharedUiChannel.NOTIFICATIONS_ERROR, SHOWN_NOTICES);
  // The alert region stays in the page even when empty, because screen readers announce reliably
  // only what is added to a region they already know.
  return (
    <div role="alert" className="fixed right-4 bottom-4 flex w-80 flex-col gap-2">
      {events.map((event) => (
        <div
          key={event.id}
          className="flex items-start gap-3 rounded-lg border border-border-default bg-surface-1 p-3 text-sm shadow-lg"
        >
          <span className="mt-1.5 size-2 shrink-0 rounded-full bg-accent-destructive" />
          <p className="min-w-0 flex-1 break-words">{messageOf(event)}</p>
          <button type="button" aria-label="Dismiss" onClick={() => dismiss(event.id)} className="p-0.5">
            <X className="size-4 text-text-tertiary" />
          </button>
        </div>
      ))}
    </div>
  );
}

function messageOf({ data }: PushedEvent): string {
  const details = (typeof data === "object" && data !== null ? data : {}) as Record<string, unknown>;
  const error = details.error instanceof Error ? details.error.message : details.error;
  // The event's own message goes before its error, and empty texts are passed over: `{ message:
  // "", error: "No such file" }` gives "No such file".
  const message = [details.message, error].find((text) => typeof text === "string" && text !== "");
  return typeof message === "string" ? message : "Something went wrong.";
}
