import { CircleAlert } from "lucide-react";
import { useState } from "react";
import { notify } from "../notifications/notify.ts";
import { Spinner } from "../primitives/spinner.tsx";
import { describeUpdate } from "./describe-update.ts";
import { restartIntoUpdate, useUpdateStatus } from "./update-status.ts";

/** The state of the application's update in the status bar; nothing while there is nothing to say. */
export function UpdateIndicator() {
  const status = useUpdateStatus();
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
      {status.phase === "ready" && <RestartButton />}
    </div>
  );
}

/** Restarts the application into the version that is ready. */
export function RestartButton() {
  const [isRestarting, setRestarting] = useState(false);
  const restart = () => {
    setRestarting(true);
    restartIntoUpdate().catch(() => {
      setRestarting(false);
      notify("error", "The update could not be installed. Close Kestrune and open it again.");
    });
  };
  return (
    <button
      type="button"
      disabled={isRestarting}
      onClick={restart}
      className="rounded px-1.5 font-medium text-text-link hover:bg-surface-3 disabled:opacity-60"
    >
      Restart
    </button>
  );
}
