/*
 * Copies a whole conversation as plain text. The transcript is read to its beginning, each message
 * becomes one string, and blank lines join them. Reading and writing share one try, so a failure
 * of either ends in the same notice and the clipboard is written only after all was read.
 */
import type { HistoryMessage } from "../../../../../shared/agent/agent-threads.ts";
import { listCitedHandles } from "../../../../../shared/agent/citations.ts";
import { listCitedEntries } from "../../../../../shared/agent/list-cited-entries.ts";
import { nameSources } from "../../../../../shared/agent/name-sources.ts";
import { notify } from "../../notifications/notify.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { groupParts } from "./group-parts.ts";
import { textOfMessage } from "./text-of-message.ts";
import type { Transcript } from "./transcript.ts";

/** Also what lies further up, and was never shown. */
export async function copyConversation(transcript: Transcript): Promise<void> {
  try {
    const said = (await transcript.readWhole()).filter(({ role }) => role !== "system").map(writeMessage);
    // Messages without words became empty strings; unfiltered, they would leave gaps of several
    // blank lines.
    await navigator.clipboard.writeText(said.filter(Boolean).join("\n\n"));
    notify("success", "Copied the conversation");
  } catch (error) {
    notify("error", `It could not be copied. ${explainBriefly(error)}`);
  }
}

function writeMessage(message: HistoryMessage): string {
  const written = groupParts(message.parts ?? []).flatMap((piece) =>
    piece.kind === "text" ? piece.text : [],
  );
  // Text parts go first, and the message's whole text counts only if there are none, just as
  // Answer shows it.
  const text = (written.length > 0 ? written.join("\n\n") : textOfMessage(message)).trim();
  return nameSources(text, listCitedEntries(listCitedHandles(text), message.sources));
}
