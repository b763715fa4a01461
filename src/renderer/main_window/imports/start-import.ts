import { DataGridIpcChannel } from "../../../../shared/channels/data-grid.ts";
import { type FileMetadata, FilesystemIpcChannel } from "../../../../shared/channels/filesystem.ts";
import { V2TestIpcChannel } from "../../../../shared/channels/import.ts";
import type {
  DataGridQueryRequest,
  DataGridQueryResponse,
} from "../../../../shared/data-grid/data-grid-requests.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type { ImportAcknowledgment } from "../../../../shared/imports/import-acknowledgment.ts";
import type { ImportInput, ImportSource } from "../../../../shared/imports/import-input.ts";
import { ask } from "../bridge/ask.ts";
import { RequestError } from "../bridge/request-error.ts";
import { notify } from "../notifications/notify.ts";
import { explainProblem } from "../problems/explain-problem.ts";
import { goTo } from "../routing/route.ts";
import { draftStore, EMPTY_DRAFT } from "./import-draft.ts";
import { datastoreGuidOf, type ImportRun } from "./import-run.ts";
import { noteRun, noteStart } from "./import-runs.ts";

/** Answers when the import is on its way, and fails with the reason when it is refused. */
export async function startImport(input: ImportInput): Promise<string> {
  const answer = await ask<ImportAcknowledgment>(V2TestIpcChannel.START_IMPORT, input);
  if (answer.accepted) {
    noteStart(answer.importId, input);
    return answer.importId;
  }
  throw new RequestError(V2TestIpcChannel.START_IMPORT, answer.message, answer.errorCode);
}

type ImportedFile = Pick<FileMetadata, "path" | "name" | "size" | "isDirectory">;

export const toSource = ({ path, name, size, isDirectory }: ImportedFile): ImportSource =>
  isDirectory ? { type: "directory", path } : { type: "file", path, name, size };

/** Has an import done again as it was, into the same datastore if there is one by now. */
export async function repeatImport(run: ImportRun): Promise<void> {
  try {
    const datastore = await findDatastore(run);
    const path = run.source || datastore?.sourceUri;
    const isReparse = run.operation === "reparse";
    const found = !isReparse && path ? await lookAt(path) : undefined;
    if (!found && !isReparse) {
      prepareAgain(run, datastore);
      notify("warning", "The export is no longer where it was. Please choose it again.");
      return;
    }
    await startImport({
      vaultId: run.vaultId,
      datasourceName: datastore?.datasourceName || run.datasourceName,
      datastoreName: datastore?.name ?? run.datastoreName,
      datastoreDescription: datastore?.description ?? run.description ?? "",
      importType: "manual",
      source: found ? toSource(found) : { type: "data", data: {} },
      ...(datastore && { datastoreId: datastore.guid }),
      ...(isReparse && { forceReparse: true }),
    });
    noteRun(run.importId, { isRepeated: true });
  } catch (error) {
    notify("error", `The import could not be started. ${explainProblem(error).reason}`);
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
  const request: DataGridQueryRequest = {
    database: run.vaultId,
    entity: "datastores",
    filters: [{ field: "guid", operator: "eq", value: datastoreGuidOf(run) }],
    sorts: [],
    pagination: { limit: 1, offset: 0 },
  };
  return (await ask<DataGridQueryResponse<UiDatastore>>(DataGridIpcChannel.QUERY, request)).data[0];
}
