// Also used by processes that tests kill, which can't load the test runner.
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { WorkerFsApi } from "../../../../filesystem/worker/worker-fs-api.ts";
import { CancellationToken } from "../../framework/cancellation-token.ts";
import { PipelineContext } from "../../framework/pipeline-context.ts";
import type { ResourceReference } from "../../framework/resource-reference.ts";
import { TempDatabase } from "../../framework/temp-database.ts";
import { CommitCoordinator, type ResourceCommit } from "../commit-coordinator.ts";
import { eventResourcesFolder } from "../event-folders.ts";

/**
 * Satisfies the logger that the context asks for and prints nothing.
 */
const SILENT = { debug() {}, info() {}, warn() {}, error() {} };

/** An import that gives a new event of the datastore its files. Its sources lie beside the datastore. */
export async function resourceImport(datastoreDir: string, newEventSequence: number, importId = "import") {
  // For a datastore in `/tmp/x/mail` this is `/tmp/x`, which then also has the `source` folder.
  const folder = dirname(datastoreDir);
  // The database lives in memory, so it leaves no file behind, and its content is gone once it is
  // closed or the process is killed.
  const tempDb = new TempDatabase({ importId, dbPath: ":memory:" });
  await tempDb.initialize();
  // Both path lists name the parent folder, because the import reads from `source` and writes into
  // the datastore, which lie side by side in it.
  const executionContext = {
    userId: "ann",
    vaultId: "vault",
    vaultPath: folder,
    readablePaths: [folder],
    writablePaths: [folder],
    dbPath: "",
    tempDir: folder,
    importSourcePath: "",
    externalResourcesPath: "",
  };
  const context = new PipelineContext({
    importId,
    correlationId: importId,
    input: {
      datasourceName: "test",
      datastoreName: "Mail",
      datastoreDescription: "",
      importType: "manual",
      source: { type: "data", data: null },
    },
    tempDb,
    fsApi: new WorkerFsApi({ executionContext }),
    logger: SILENT,
    executionContext,
    cancellationToken: new CancellationToken(),
  });

  /** A file of the source with this text, and a block that refers to it. */
  const source = (text: string, reference: Partial<ResourceReference> = {}): ResourceReference => {
    // The text serves as path and content alike: "new" becomes the file `source/new` containing
    // "new". Creating the parent of the path, not just `source`, lets a text contain a slash.
    const sourcePath = join(folder, "source", text);
    mkdirSync(dirname(sourcePath), { recursive: true });
    writeFileSync(sourcePath, text);
    // The doomed writer gets the text back by taking `.txt` off this name, so the two have to
    // change together.
    const originalName = `${text}.txt`;
    // Neither hash nor size is given unless the caller passes them in `reference`, which overrides
    // the defaults.
    return { sourcePath, originalName, referencedBy: "note", resourceType: "document", ...reference };
  };
  const event = { context, datastoreDir, datastoreGuid: "mail", newEventSequence };
  // Each call runs a new coordinator on the same event and the same temporary database. `changes`
  // is spread last and can replace any option, even the event's own.
  const commit = (resources: readonly ResourceReference[], changes: Partial<ResourceCommit> = {}) =>
    new CommitCoordinator({
      ...event,
      resources,
      newEventResourcesDir: eventResourcesFolder(datastoreDir, newEventSequence),
      pluginSupportsResources: true,
      ...changes,
    }).run();
  // The temporary database is still open here; closing it is left to the caller.
  return { commit, context, event, source, tempDb };
}
