import { ShellIpcChannel } from "../../../../../shared/channels/shell.ts";
import { ask } from "../../bridge/ask.ts";
import { notify } from "../../notifications/notify.ts";
import { explainProblem } from "../../problems/explain-problem.ts";

/** Shows a web page in the user's browser, or begins a letter. */
export function openAddress(url: string): void {
  ask(ShellIpcChannel.OPEN_URL, { url }).catch((error: unknown) =>
    notify("error", `The link could not be opened. ${explainProblem(error).reason}`),
  );
}
