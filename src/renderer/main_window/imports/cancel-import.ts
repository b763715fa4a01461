import { V2TestIpcChannel } from "../../../../shared/channels/import.ts";
import { askForOutcome } from "../bridge/ask.ts";
import { notify } from "../notifications/notify.ts";
import { explainProblem } from "../problems/explain-problem.ts";
import { noteRun } from "./import-runs.ts";

/** The import goes on when it is too late. */
export async function cancelImport(importId: string): Promise<void> {
  noteRun(importId, { isStopping: true });
  try {
    const { success, message } = await askForOutcome(V2TestIpcChannel.CANCEL_IMPORT, { importId });
    if (success) return;
    notify("info", message);
  } catch (error) {
    notify("error", `The import could not be cancelled. ${explainProblem(error).reason}`);
  }
  noteRun(importId, { isStopping: false });
}
