import { bridge } from "../bridge/bridge.ts";
import { dismissToast, notify, putToast } from "../notifications/notify.ts";
import { explainBriefly } from "../problems/explain-problem.ts";
import { goTo } from "../routing/route.ts";
import { changeDraft, draftStore, EMPTY_DRAFT, openForm } from "./import-draft.ts";
import { IMPORTERS } from "./importers.ts";
import { lookAt } from "./look-into-export.ts";
import { type DropRecognition, explainDrop, recogniseDrop } from "./recognise-drop.ts";

const PATIENCE_MS = 1_000;
const READING_TIME_MS = 10_000;
const LONGEST_SEARCH_MS = 600_000;
const SEARCH_NOTICE = "dropped-files";
const REFUSAL_NOTICE = "dropped-files-refused";

/** Opens the import of what was dropped, with all filled in that can be known of it, or says why it can't be. */
export async function openDropped(files: readonly File[]): Promise<void> {
  dismissToast(REFUSAL_NOTICE);
  const isSlow = setTimeout(() => {
    const message = "Looking at what you dropped…";
    putToast({ id: SEARCH_NOTICE, kind: "info", message, duration: LONGEST_SEARCH_MS });
  }, PATIENCE_MS);
  try {
    const paths = await bridge.pathsOf(files);
    const dropped = await lookAt(paths);
    const recognition = recogniseDrop(dropped, IMPORTERS);
    if (recognition.likely.length > 0) {
      openImport(paths, recognition);
      return;
    }
    notify("warning", explainDrop(dropped), {
      ...{ id: REFUSAL_NOTICE, duration: READING_TIME_MS },
      action: { label: "What can I import?", run: () => goTo("/imports/new") },
    });
  } catch (error) {
    notify("error", `What you dropped could not be read. ${explainBriefly(error)}`);
  } finally {
    clearTimeout(isSlow);
    dismissToast(SEARCH_NOTICE);
  }
}

function openImport(paths: readonly string[], { likely, possible, isGuess }: DropRecognition): void {
  // The open form has asked for just that, perhaps for a source to bring up to date. Or it says why it can't take it.
  if (openForm.value && (isGuess || possible.some(({ id }) => id === openForm.value))) {
    changeDraft({ paths });
    return;
  }
  draftStore.set({ ...EMPTY_DRAFT, paths });
  if (likely.length === 1) goTo("/imports/new", { kind: likely[0]!.id });
  else goTo("/imports/new", { among: likely.map(({ id }) => id).join(",") });
}
