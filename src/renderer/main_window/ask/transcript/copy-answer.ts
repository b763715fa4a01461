/*
 * Puts an answer's text on the clipboard and reports either outcome; a refused write ends here, so
 * callers see no rejection.
 */
import { notify } from "../../notifications/notify.ts";
import type { AnyAnswer } from "./any-answer.ts";

export async function copyAnswer({ text }: AnyAnswer): Promise<void> {
  try {
    await navigator.clipboard.writeText(text);
    notify("success", "Copied the answer");
  } catch {
    notify("error", "The text could not be copied. Select it and press Ctrl+C.");
  }
}
