/*
 * Takes files from their paths to where they can be imported: the form for a single export, the
 * list of several, or a toast that says why nothing can be done. The paths are sorted into exports
 * and refusals, the exports are split by the sources of the active vault, and the outcome decides
 * where to go. A refusal can bring a next step with it, and some steps send paths through the same
 * sorting once more. What the form needs is put into the shared draft before the route changes.
 */
import { SettingsIpcChannel } from "../../../../shared/channels/settings.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { FILESYSTEM } from "../../../../shared/datasources/sources/filesystem.ts";
import type { PossibleKind, RefusedFiles, SortedExports } from "../../../../shared/imports/recognition.ts";
import { labelOfStep, type NextStep, tellBesideButton } from "../../../../shared/imports/refusal.ts";
import { askForOutcome } from "../bridge/ask.ts";
import { bridge } from "../bridge/bridge.ts";
import { dismissToast, notify, putToast } from "../notifications/notify.ts";
import { explainBriefly } from "../problems/explain-problem.ts";
import { datastoresOf } from "../queries/datastores.ts";
import { queryClient } from "../queries/query-client.ts";
import { activeVaultId } from "../queries/vaults.ts";
import { goTo } from "../routing/route.ts";
import { changeDraft, draftStore, EMPTY_DRAFT, openForm } from "./import-draft.ts";
import { sortOut } from "./look-into-export.ts";
import { nameOfPath } from "./recognise-export.ts";
import { separateKnown } from "./several/separate-known.ts";
import { openSeveral } from "./several/several-draft.ts";

const PATIENCE_MS = 1_000;
const READING_TIME_MS = 10_000;
const LONGEST_SEARCH_MS = 600_000;
const SEARCH_NOTICE = "dropped-files";
const NO_FILE = "What you dropped is not a file on this computer. Save it first, then drop the file.";
const REFUSAL_NOTICE = "dropped-files-refused";

export const openDropped = (files: readonly File[]): Promise<void> =>
  openExports("what you dropped", () => bridge.pathsOf(files));

/** Opens the import of files, with all filled in that can be known of them, or says why there can be none. */
export async function openExports(what: string, findPaths: () => Promise<readonly string[]>): Promise<void> {
  dismissToast(REFUSAL_NOTICE);
  // Cleared in `finally`, so a search that ends within PATIENCE_MS shows no notice at all.
  const isSlow = setTimeout(() => {
    const message = `Looking at ${what}…`;
    putToast({ id: SEARCH_NOTICE, kind: "info", message, duration: LONGEST_SEARCH_MS });
  }, PATIENCE_MS);
  try {
    const paths = await findPaths();
    const sorted = await sortOutByVault(paths);
    const [refused, ...others] = sorted.refused;
    // A toast has room for one refusal. Two refused files and no export go on to the list, while
    // one refusal, or no path at all, is told here.
    if (sorted.exports.length > 0 || others.length > 0) openSorted(paths, sorted);
    else tellRefused(refused);
  } catch (error) {
    notify("error", `Kestrune could not read ${what}. ${explainBriefly(error)}`);
  } finally {
    clearTimeout(isSlow);
    dismissToast(SEARCH_NOTICE);
  }
}

/** As `sortOut`, but for files that go on with different sources. */
async function sortOutByVault(paths: readonly string[]): Promise<SortedExports> {
  const sorted = await sortOut(paths);
  const datastores = await queryClient.fetchQuery(datastoresOf(activeVaultId()));
  // An export of three files that `separateKnown` parts into groups of two and one becomes two
  // exports, with counts 2 and 1, each named after its first file. With one group or none it stays
  // as it was.
  const exports = sorted.exports.flatMap((each) => {
    const isOfKind = ({ datasourceName, status }: UiDatastore) =>
      each.kinds.includes(datasourceName) && status !== "deleting";
    const [all, ...others] = separateKnown(each.paths, datastores.filter(isOfKind));
    if (!all || others.length === 0) return [each];
    return [all, ...others].map((own) => ({
      ...each,
      paths: own,
      name: nameOfPath(own[0]!),
      fileCount: own.length,
    }));
  });
  return { ...sorted, exports };
}

function tellRefused(refused: RefusedFiles | undefined): void {
  // Without a label there is nothing to press for this refusal, so the button leads to the choice
  // of kinds instead.
  const label = refused && labelOfStep(refused.nextStep);
  notify("warning", refused ? tellBesideButton(refused) : NO_FILE, {
    id: REFUSAL_NOTICE,
    duration: READING_TIME_MS,
    action: label
      ? { label, run: () => takeStep(refused.nextStep) }
      : { label: "What can I import?", run: () => goTo("/imports/new") },
  });
}

/** Does what helps after a refusal. */
export function takeStep(step: NextStep): void {
  switch (step.type) {
    case "advice":
      return;
    case "take-kind":
      draftStore.set({ ...EMPTY_DRAFT, paths: step.paths });
      goTo("/imports/new", { kind: step.kind });
      return;
    case "take-folder":
      void openAllOf([step.path]);
      return;
    case "take-all":
      void openAllOf(step.paths);
      return;
    case "allow-access":
      void openSettings();
  }
}

async function openSettings(): Promise<void> {
  const { success } = await askForOutcome(SettingsIpcChannel.OPEN_FDA_SETTINGS);
  if (success) return;
  notify(
    "error",
    "The settings could not be opened. In the system’s settings, open Privacy & Security, then Full Disk Access.",
  );
}

/**
 * Goes straight to `openAnew`, so a form that is open doesn't keep its draft. Errors have to end
 * here, since `takeStep` doesn't wait for the promise.
 */
async function openAllOf(paths: readonly string[]): Promise<void> {
  try {
    openAnew(paths, await sortOutByVault(paths));
  } catch (error) {
    notify("error", explainBriefly(error));
  }
}

/** Opens the form for a single export, and the list of several. */
function openSorted(paths: readonly string[], sorted: SortedExports): void {
  const { exports, possibleKinds } = sorted;
  const [only, ...others] = exports;
  const isWanted = ({ kind }: PossibleKind) => kind === openForm.value;
  // For a single path, all kinds found for it count. Several paths must have come out as one
  // export, and then the kinds of that export count.
  const isOfForm =
    paths.length === 1
      ? possibleKinds.some(isWanted)
      : others.length === 0 && only?.possibleKinds.some(isWanted);
  // The open form has asked for just that, perhaps for a source to bring up to date. Or it says why it can't take it.
  if (openForm.value && (isOfForm || (others.length === 0 && only?.isGuess))) {
    // Changes nothing but the paths, so whatever else was filled in stays, whereas `openAnew`
    // starts from an empty draft.
    changeDraft({ paths });
    return;
  }
  openAnew(paths, sorted);
}

function openAnew(paths: readonly string[], sorted: SortedExports): void {
  const [only, ...others] = sorted.exports;
  // The form of "Files and folders" takes whatever lies in one, and says nothing of the rest.
  const isRestTold = sorted.refused.length === 0 || !only?.kinds.includes(FILESYSTEM.id);
  // One export of another kind opens its form even if two files beside it were refused. One for
  // "Files and folders" with a refusal goes to the list, where the refusals are passed on too.
  if (!only || others.length > 0 || !isRestTold) {
    openSeveral(sorted);
    return;
  }
  draftStore.set({ ...EMPTY_DRAFT, paths });
  if (only.kinds.length === 1) goTo("/imports/new", { kind: only.kinds[0]! });
  else goTo("/imports/new", { among: only.kinds.join(",") });
}
