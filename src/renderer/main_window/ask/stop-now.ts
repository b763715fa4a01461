import { notify } from "../notifications/notify.ts";
import { explainBriefly } from "../problems/explain-problem.ts";
import { stopAnswer } from "./send-message.ts";

/** Ends an answer, and says so if that can't be done. Whether it did: it may have ended by itself. */
export async function stopNow(executionId: string): Promise<boolean> {
  try {
    return (await stopAnswer(executionId)).success;
  } catch (error) {
    notify("error", `The answer could not be stopped. ${explainBriefly(error)}`);
    return false;
  }
}
