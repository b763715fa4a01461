import { type FileMetadata, FilesystemIpcChannel } from "../../../../shared/channels/filesystem.ts";
import { V2TestIpcChannel } from "../../../../shared/channels/import.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type { DeletionConsent } from "../../../../shared/imports/deletion-consent.ts";
import type { ImportInput, ImportSource, LeftOutFiles } from "../../../../shared/imports/import-input.ts";
import type { RefusedFiles } from "../../../../shared/imports/recognition.ts";
import { tellRefusal } from "../../../../shared/imports/refusal.ts";
import { ask } from "../bridge/ask.ts";
import { countOf } from "../formats/numbers.ts";
import { notify } from "../notifications/notify.ts";
import { explainBriefly } from "../problems/explain-problem.ts";
import { findFirst } from "../queries/find-first.ts";
import { goTo } from "../routing/route.ts";
import { requireSecrets } from "../settings/tokens/unlock-secrets.ts";
import { isFetchedHere, isPlaceNoted } from "../sources/source-abilities.ts";
import { draftStore, EMPTY_DRAFT } from "./import-draft.ts";
import { datastoreGuidOf, type ImportRun, isActive } from "./import-run.ts";
import { listRuns, noteRun, noteStart, noteStarts } from "./import-runs.ts";
import { findImporter } from "./importers.ts";
import type { FoundExport } from "./recognise-export.ts";
import { repairSource } from "./repair-source.ts";
import { isIncomplete, retryInterrupted } from "./retry-interrupted.ts";

interface ImportOrder extends Pick<ImportInput, "datasourceName" | "datastoreName" | "datastoreDescription"> {
  readonly vaultId: string;
  /** The source to import into. Without it, a new one is made as the rest says. */
  readonly datastore: UiDatastore | undefined;
  /** None to have the source's texts read anew, or its records fetched. */
  readonly file:
    | Pick<FoundExport, "path" | "name" | "size" | "isDirectory" | "files" | "refused">
    | undefined;
  /** The records come from the service itself. */
  readonly isFetched?: boolean;
  readonly settings?: ImportInput["pluginConfig"] | undefined;
  /** What was switched for a new source. Later imports keep to it. */
  readonly options?: ImportRun["options"] | undefined;
  readonly consent?: DeletionConsent | undefined;
  /** Whether a person has described it in a form. Other new sources may begin closed to the assistant. */
  readonly isFromForm?: boolean | undefined;
  /** The names of new sources, one for each of several files. */
  readonly perFileNames?: readonly string[] | undefined;
  /** The imports with which it makes one source. */
  readonly joins?: readonly string[];
  /** What of the archives stays out. */
  readonly leftOut?: readonly LeftOutFiles[] | undefined;
}

/** Gives the id of the import as soon as that is on its way. Fails with the reason when it is refused. */
export async function startImport({
  vaultId,
  datastore,
  file,
  isFetched = false,
  isFromForm = false,
  settings,
  options,
  consent,
  perFileNames,
  joins = [],
  leftOut = file?.refused?.map(toLeftOut),
  ...made
}: ImportOrder): Promise<string> {
  if (isFetched) await requireSecrets();
  const metadata = { ...(leftOut && !perFileNames && { leftOut }), ...(joins.length > 0 && { joins }) };
  const input: ImportInput = {
    vaultId,
    datasourceName: datastore?.datasourceName || made.datasourceName,
    datastoreName: datastore?.name ?? made.datastoreName,
    datastoreDescription: datastore?.description ?? made.datastoreDescription,
    importType: "manual",
    isFromForm,
    source: file ? toSource(file) : { type: "data", data: isFetched ? { mode: "remote-api" } : {} },
    ...((settings || options) && { pluginConfig: { ...settings, ...options } }),
    ...(datastore && { datastoreId: datastore.guid }),
    ...(!file && !isFetched && { forceReparse: true }),
    ...(perFileNames && { datastoreMode: "per-file" as const, perFileNames }),
    metadata,
    ...consent,
  };
  const answer = await ask(V2TestIpcChannel.START_IMPORT, input);
  if (answer.importIds) {
    noteStarts(listFileImports(input, answer.importIds), options && { options });
    const refused = answer.importIds.filter((importId) => importId === null).length;
    if (refused > 0) {
      notify("warning", `${countOf(refused, "file")} could not be queued. Import the rest later.`);
    }
    return answer.importId;
  }
  // A source whose first import still runs is complete when the next one begins.
  const isBeingFilled = listRuns().some((run) => isActive(run) && datastoreGuidOf(run) === datastore?.guid);
  noteStart(answer.importId, input, {
    ...(isFetched && { isFetched }),
    ...(options && { options }),
    ...(typeof settings?.dataset === "string" && { dataset: settings.dataset }),
    ...(datastore &&
      isIncomplete(datastore) &&
      !isBeingFilled && { isContinuation: true, operation: "import" }),
  });
  return answer.importId;
}

const toLeftOut = ({ name, fileCount, ...refusal }: RefusedFiles): LeftOutFiles => ({
  name,
  reason: tellRefusal(refusal),
  fileCount,
});

/** What each file of a batch would have been asked for by itself. */
function listFileImports(batch: ImportInput, importIds: readonly (string | null)[]) {
  const { perFileNames = [], source } = batch;
  const files = source.type === "files" ? source.files : [];
  return files.flatMap((file, index) => {
    const importId = importIds[index];
    const datastoreName = perFileNames[index] ?? file.name;
    return importId
      ? { importId, input: { ...batch, datastoreName, source: { type: "file" as const, ...file } } }
      : [];
  });
}

function toSource({ path, name, size, isDirectory, files }: NonNullable<ImportOrder["file"]>): ImportSource {
  if (files) return { type: "files", files: files.map((each) => pick(each)) };
  return isDirectory ? { type: "directory", path } : { type: "file", ...pick({ path, name, size }) };
}

const pick = ({ path, name, size }: Pick<FileMetadata, "path" | "name" | "size">) => ({ path, name, size });

/** Has an import done again as it was, into the same datastore if there is one by now. Tells whether it began. */
export async function repeatImport(run: ImportRun, consent?: DeletionConsent): Promise<boolean> {
  try {
    const datastore = await findDatastore(run);
    if (await repeat(run, datastore, consent)) return true;
    prepareAgain(run, datastore);
    const isPlaceKnown = run.files || placeOf(run, datastore);
    notify(
      "warning",
      isPlaceKnown
        ? "The export is no longer where it was. Please choose it again."
        : "Please choose the files again.",
    );
  } catch (error) {
    notify("error", `The import could not be started. ${explainBriefly(error)}`);
  }
  return false;
}

/** As `repeatImport` for each. Those for which the person has to do something stay as they are. */
export async function repeatImports(runs: readonly ImportRun[]): Promise<void> {
  let left = 0;
  for (const run of runs) {
    const isRepeated = await findDatastore(run)
      .then((datastore) => repeat(run, datastore))
      .catch(() => false);
    if (!isRepeated) left += 1;
  }
  if (left > 0) notify("warning", `${countOf(left, "import")} could not be started. Try each by itself.`);
}

async function repeat(
  run: ImportRun,
  datastore: UiDatastore | undefined,
  consent?: DeletionConsent,
): Promise<boolean> {
  if (datastore && run.isRereading) await repairSource(datastore, run.vaultId, consent);
  else if (!(await repeatFromSource(run, datastore, consent))) return false;
  noteRun(run.importId, { isRepeated: true });
  return true;
}

/** Not done when what the import read isn't there any more. */
async function repeatFromSource(
  run: ImportRun,
  datastore: UiDatastore | undefined,
  consent: DeletionConsent | undefined,
): Promise<boolean> {
  const { operation, vaultId, datasourceName, datastoreName, dataset, options } = run;
  const isFetched = run.isFetched || isFetchedBySchedule(run, datastore);
  const isReparse = operation === "reparse";
  const file = isReparse || isFetched ? undefined : await findSource(run, datastore);
  const comesFromService =
    isFetched || (datastore && isIncomplete(datastore) && !datastore.sourceUri && !run.files);
  if (!file && !isReparse && !comesFromService) return false;
  if (datastore && isIncomplete(datastore) && !file?.files) {
    if (isFetched) await requireSecrets();
    await retryInterrupted(datastore, vaultId);
  } else {
    const made = { datasourceName, datastoreName, datastoreDescription: run.description ?? "" };
    const settings = dataset === undefined ? undefined : { dataset };
    await startImport({
      vaultId,
      datastore,
      file,
      isFetched,
      settings,
      consent,
      // A source holds to new settings only once they were carried out.
      options,
      joins: listCompanions(run),
      leftOut: run.leftOut,
      isFromForm: run.isFromForm,
      ...made,
    });
  }
  return true;
}

/** The imports that were to make one source with it, also those that were done again since. */
const listCompanions = ({ importId, joins = [] }: ImportRun): readonly string[] => [
  ...joins,
  ...listRuns().flatMap((run) => (run.joins?.includes(importId) ? run.importId : [])),
];

const isFetchedBySchedule = ({ source, files }: ImportRun, datastore: UiDatastore | undefined): boolean =>
  !source &&
  !files &&
  datastore !== undefined &&
  !datastore.sourceUri &&
  findImporter(datastore.datasourceName)?.isRemote === true;

async function findSource(run: ImportRun, datastore: UiDatastore | undefined): Promise<ImportOrder["file"]> {
  const { files: paths } = run;
  if (!paths) return lookAt(placeOf(run, datastore));
  const files = await Promise.all(paths.map(lookAt));
  const [first] = files;
  return first && files.every((file) => file !== undefined) ? { ...first, files } : undefined;
}

/** An update may have come from a newer export than the one of which its source was made. */
function placeOf(
  { source, operation }: ImportRun,
  datastore: UiDatastore | undefined,
): string | null | undefined {
  if (source || !datastore) return source;
  const isReadThere = operation !== "update" || isFetchedHere(datastore) || isPlaceNoted(datastore);
  return isReadThere ? datastore.sourceUri : undefined;
}

/** Nothing when there is no such file or folder any more. */
async function lookAt(path: string | null | undefined): Promise<FileMetadata | undefined> {
  return path ? ask(FilesystemIpcChannel.GET_FILE_METADATA, { path }) : undefined;
}

/** Opens the form with all that was chosen for an import but its file. */
export async function chooseOtherFile(run: ImportRun): Promise<void> {
  prepareAgain(run, await findDatastore(run).catch(() => undefined));
}

function prepareAgain(run: ImportRun, datastore: UiDatastore | undefined): void {
  draftStore.set({
    ...EMPTY_DRAFT,
    description: run.description ?? "",
    ...(run.datastoreName && { name: run.datastoreName }),
    ...(run.dataset && { dataset: run.dataset }),
    ...(run.options && { options: run.options }),
    target: null,
    repeats: run.importId,
  });
  goTo("/imports/new", datastore ? { source: datastore._id } : { kind: run.datasourceName });
}

/** That of an update or an interrupted import. Without it, the import makes a new one. */
async function findDatastore(run: ImportRun): Promise<UiDatastore | undefined> {
  const { operation, state, isContinuation } = run;
  // It may still be there for a moment, while what it has got is taken out again.
  if (operation === "import" && state !== "interrupted" && !isContinuation) return undefined;
  const filter = { field: "guid", operator: "eq", value: datastoreGuidOf(run) };
  return findFirst(run.vaultId, "datastores", [filter]);
}
