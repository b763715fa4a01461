import { notify } from "../notifications/notify.ts";
import { explainBriefly } from "../problems/explain-problem.ts";
import { stopAnswer } from "./send-message.ts";

/** Ends an answer, and says so if that can't be done. */
export async function stopNow(executionId: string): Promise<void> {
  try {
    await stopAnswer(executionId);
  } catch (error) {
    notify("error", `The answer could not be stopped. ${explainBriefly(error)}`);
  }
}
