import type { MessagePort } from "node:worker_threads";
import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import type { DatastoreFindings } from "../evaluation/datastore-telemetry.ts";
import type { ImportExecutionContext } from "../framework/import-execution-context.ts";
import type { CommitRace } from "./commit-race.ts";

/** One import for a worker thread. */
export interface ImportWorkerTask {
  /** The id of the import. */
  readonly taskId: string;
  readonly poolType: "plugin";
  readonly executionContext: ImportExecutionContext;
  readonly data: {
    readonly importId: string;
    readonly vaultId: string;
    /** The vault's data folder. */
    readonly vaultPath: string;
    readonly importInput: ImportInput;
    /** The data source's name, which selects the plugin. */
    readonly pluginName: string;
    /** Where the import's temporary database is to be created. */
    readonly tempDbPath: string;
    readonly debug: boolean;
    /** Given for a datastore that exists already. */
    readonly datastoreFindings?: DatastoreFindings;
    /** Without it nobody cancels the import. */
    readonly commitRace?: CommitRace;
  };
  /** Carries the messages of `import-progress-messages.ts`. Without it nobody is asked before the vault is written. */
  readonly _progressPort?: MessagePort;
}
