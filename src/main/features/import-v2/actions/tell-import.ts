import type { ApprovalText } from "../../../../../shared/actions/approval-payload.ts";
import { DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import { summarizeInput } from "../../../services/action-registry/summarize-input.ts";

/** What people read before they let an agent import something: what, from where, and into which datastore. */
export function tellImport(input: ImportInput): ApprovalText {
  const { datasourceName, datastoreId, datastoreName, source, pluginConfig: options } = input;
  const kind = DATASOURCES.find(({ id }) => id === datasourceName)?.name ?? datasourceName;
  // An update keeps the datastore's name, whatever name is given.
  const target = datastoreId ? { updatedDatastore: datastoreId } : { newDatastore: datastoreName };
  return {
    action: "Start Import",
    inputSummary: summarizeInput({ kind, ...target, ...tellSource(source), options }),
  };
}

function tellSource(source: ImportInput["source"]): object {
  switch (source.type) {
    case "data":
      return { data: source.data };
    case "files":
      return { from: source.files.map(({ path }) => path) };
    case "file":
      return { from: source.path };
    case "directory": {
      const { path, includePatterns, excludePatterns } = source;
      return { from: path, includePatterns, excludePatterns };
    }
  }
}
