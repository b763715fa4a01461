/*
 * Shows the update's phase in words, with a spinner while something is going on, an icon after a
 * failure and a restart button once a version is ready. It only reads the shared status, so an
 * event from the main part is enough to change it.
 */
import { CircleAlert } from "lucide-react";
import { Spinner } from "../primitives/spinner.tsx";
import { describeUpdate } from "./describe-update.ts";
import { RestartButton } from "./restart-button.tsx";
import { useUpdateStatus } from "./update-status.ts";

/** The state of the application's update in the status bar; nothing while there is nothing to say. */
export function UpdateIndicator() {
  const status = useUpdateStatus();
  // Must come after the hook, which subscribes to the events: the indicator appears by itself once
  // the phase changes.
  if (status.phase === "idle") return null;
  return (
    <div role="status" className="flex min-w-0 items-center gap-1.5">
      {(status.phase === "checking" || status.phase === "downloading") && <Spinner className="size-3!" />}
      {status.phase === "error" && (
        <CircleAlert aria-hidden className="size-3.5 shrink-0 text-error-foreground" />
      )}
      <span className="truncate" title={describeUpdate(status)}>
        {describeUpdate(status)}
      </span>
      {status.phase === "ready" && (
        <RestartButton kind="quiet" size="small" className="h-5! font-medium text-text-link!" />
      )}
    </div>
  );
}
