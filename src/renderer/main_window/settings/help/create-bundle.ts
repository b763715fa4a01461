/*
 * Asks the main process for a support bundle with a review, waits for the outcome and reports it
 * as a notification. Failures are caught here too, so callers get a promise that carries no
 * result.
 */
import { SupportBundleIpcChannel } from "../../../../../shared/channels/support-bundle.ts";
import { ask } from "../../bridge/ask.ts";
import { notify } from "../../notifications/notify.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { showFile } from "../../vaults/folders.ts";

/** Answers once it is saved or given up, which the person hears wherever they are by then. */
export async function createBundle(): Promise<void> {
  try {
    const answer = await ask(SupportBundleIpcChannel.CREATE_BUNDLE, { review: true });
    // An outcome that is neither saved nor has an error passes without a word.
    if (answer.outcome === "saved") {
      const show = { label: "Show", run: () => void showFile(answer.filePath) };
      notify("success", "The support bundle is saved.", { action: show });
    } else if ("error" in answer) {
      notify("error", explainFailure(answer.error));
    }
  } catch (error) {
    notify("error", `The support bundle could not be made. ${explainBriefly(error)}`);
  }
}

function explainFailure(error: string): string {
  // The s flag lets the name run over line breaks. "Failed to save support bundle to out.zip"
  // gives "out.zip"; any other message gives undefined and is shown whole.
  const [, fileName] = /^Failed to save support bundle to (.+)/s.exec(error) ?? [];
  return fileName
    ? `${fileName} could not be saved there. Try a folder that has room and that you may write to.`
    : `The support bundle could not be made. ${error}`;
}
