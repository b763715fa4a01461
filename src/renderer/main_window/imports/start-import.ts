import { type FileMetadata, FilesystemIpcChannel } from "../../../../shared/channels/filesystem.ts";
import { V2TestIpcChannel } from "../../../../shared/channels/import.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type { ImportAcknowledgment } from "../../../../shared/imports/import-acknowledgment.ts";
import type { ImportInput, ImportSource } from "../../../../shared/imports/import-input.ts";
import { ask } from "../bridge/ask.ts";
import { RequestError } from "../bridge/request-error.ts";
import { notify } from "../notifications/notify.ts";
import { explainBriefly } from "../problems/explain-problem.ts";
import { findFirst } from "../queries/find-first.ts";
import { goTo } from "../routing/route.ts";
import { draftStore, EMPTY_DRAFT } from "./import-draft.ts";
import { datastoreGuidOf, type ImportRun } from "./import-run.ts";
import { noteRun, noteStart } from "./import-runs.ts";

interface ImportOrder extends Pick<ImportInput, "datasourceName" | "datastoreName" | "datastoreDescription"> {
  readonly vaultId: string;
  /** The source to import into. Without it, a new one is made as the rest says. */
  readonly datastore: UiDatastore | undefined;
  /** None to have the source's texts read anew. */
  readonly file: Pick<FileMetadata, "path" | "name" | "size" | "isDirectory"> | undefined;
}

/** Done when the import is on its way. Fails with the reason when it is refused. */
export async function startImport({ vaultId, datastore, file, ...made }: ImportOrder): Promise<void> {
  const input: ImportInput = {
    vaultId,
    datasourceName: datastore?.datasourceName || made.datasourceName,
    datastoreName: datastore?.name ?? made.datastoreName,
    datastoreDescription: datastore?.description ?? made.datastoreDescription,
    importType: "manual",
    source: file ? toSource(file) : { type: "data", data: {} },
    ...(datastore && { datastoreId: datastore.guid }),
    ...(!file && { forceReparse: true }),
  };
  const answer = await ask<ImportAcknowledgment>(V2TestIpcChannel.START_IMPORT, input);
  if (!answer.accepted) {
    throw new RequestError(V2TestIpcChannel.START_IMPORT, answer.message, answer.errorCode);
  }
  noteStart(answer.importId, input, {
    isContinuation: datastore !== undefined && datastore.status !== "active",
  });
}

const toSource = ({ path, name, size, isDirectory }: NonNullable<ImportOrder["file"]>): ImportSource =>
  isDirectory ? { type: "directory", path } : { type: "file", path, name, size };

/** Has an import done again as it was, into the same datastore if there is one by now. */
export async function repeatImport(run: ImportRun): Promise<void> {
  try {
    const datastore = await findDatastore(run);
    const path = run.source || datastore?.sourceUri;
    const isReparse = run.operation === "reparse";
    const file = !isReparse && path ? await lookAt(path) : undefined;
    if (!file && !isReparse) {
      prepareAgain(run, datastore);
      notify("warning", "The export is no longer where it was. Please choose it again.");
      return;
    }
    const { vaultId, datasourceName, datastoreName, description: datastoreDescription = "" } = run;
    await startImport({ vaultId, datastore, file, datasourceName, datastoreName, datastoreDescription });
    noteRun(run.importId, { isRepeated: true });
  } catch (error) {
    notify("error", `The import could not be started. ${explainBriefly(error)}`);
  }
}

/** Nothing when there is no such file or folder any more. */
const lookAt = (path: string) =>
  ask<FileMetadata | undefined>(FilesystemIpcChannel.GET_FILE_METADATA, { path });

/** Opens the form with all that was chosen for an import but its file. */
export async function chooseOtherFile(run: ImportRun): Promise<void> {
  prepareAgain(run, await findDatastore(run).catch(() => undefined));
}

function prepareAgain(run: ImportRun, datastore: UiDatastore | undefined): void {
  draftStore.set({
    ...EMPTY_DRAFT,
    description: run.description ?? "",
    ...(run.datastoreName && { name: run.datastoreName }),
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
