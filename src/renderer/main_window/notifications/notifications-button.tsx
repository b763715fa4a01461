/*
 * A bell button whose popover lists what failureStore holds, with a way to the log folder and one
 * to empty the list. Opening and closing do different work: opening empties toastStore, whatever
 * kind of toast is in it, while the failures are marked as read on closing. The unread count in
 * the store therefore isn't reset by opening, and the dot and the button's label follow that
 * count. Both stores are shared with the rest of the window, so changes made elsewhere show up
 * here as well.
 */
import { Bell, CircleAlert, FolderOpen, Trash2 } from "lucide-react";
import { useStore } from "../bridge/store.ts";
import { IconButton } from "../primitives/icon-button.tsx";
import { Moment } from "../primitives/moment.tsx";
import { Popover } from "../primitives/popover.tsx";
import { failureStore, forgetFailures, markFailuresRead } from "./failures.ts";
import { toastStore } from "./notify.ts";
import { openLogFolder } from "./open-log-folder.ts";

/** Opens what the main part reported since the window opened. */
export function NotificationsButton() {
  const { list, unread } = useStore(failureStore);
  // The red dot has no text and no number, so the count is told here, to screen readers and in the
  // tooltip: with 3 unread it reads "Notifications, 3 new". The popover's own label stays the same
  // whatever the count is.
  const label = unread > 0 ? `Notifications, ${unread} new` : "Notifications";
  return (
    <Popover
      label="Notifications"
      side="top"
      flush
      className="w-96"
      onOpenChange={(open) => {
        // The list has their place.
        if (open) toastStore.set([]);
        else markFailuresRead();
      }}
      trigger={
        <button
          type="button"
          aria-label={label}
          title={label}
          className="relative flex size-6 items-center justify-center rounded hover:bg-surface-3 hover:text-text-primary"
        >
          <Bell aria-hidden className="size-3.5" />
          {unread > 0 && (
            <span className="absolute top-0.5 right-0.5 size-2 rounded-full bg-accent-destructive" />
          )}
        </button>
      }
    >
      <header className="flex items-center justify-between border-b border-border-subtle py-1.5 pr-2 pl-3.5">
        <h2 className="font-semibold">Notifications</h2>
        <div>
          <IconButton icon={FolderOpen} label="Open the log files" onClick={openLogFolder} />
          <IconButton icon={Trash2} label="Clear" disabled={list.length === 0} onClick={forgetFailures} />
        </div>
      </header>
      {list.length === 0 ? (
        <p className="px-6 py-8 text-center text-text-tertiary">Nothing went wrong.</p>
      ) : (
        <ol className="max-h-96 overflow-y-auto">
          {list.map(({ id, message, timestamp }) => (
            <li
              key={id}
              className="flex items-start gap-2.5 px-3.5 py-2.5 not-last:border-b not-last:border-border-subtle"
            >
              <CircleAlert aria-hidden className="mt-0.5 size-4 shrink-0 text-error-foreground" />
              <p className="min-w-0 flex-1 break-words">{message}</p>
              <Moment at={timestamp} className="shrink-0 text-xs text-text-tertiary" />
            </li>
          ))}
        </ol>
      )}
    </Popover>
  );
}
