/*
 * Asks the main part to open the log folder without making the caller wait; a failure ends here as
 * an error toast.
 */
import { ShellIpcChannel } from "../../../../shared/channels/shell.ts";
import { ask } from "../bridge/ask.ts";
import { explainBriefly } from "../problems/explain-problem.ts";
import { notify } from "./notify.ts";

/** Shows the log files in the file manager. */
export function openLogFolder(): void {
  ask(ShellIpcChannel.OPEN_LOG_DIRECTORY).catch((error: unknown) =>
    notify("error", `The folder of the logs could not be opened. ${explainBriefly(error)}`),
  );
}
