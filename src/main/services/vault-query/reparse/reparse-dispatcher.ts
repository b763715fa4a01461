import type { ImportAcknowledgment } from "../../../../../shared/imports/import-acknowledgment.ts";
import type { ImportInput } from "../../../../../shared/imports/import-input.ts";

export interface ReparseDispatcher {
  /** The datastore is named by its guid. Doesn't wait for the end. */
  dispatchReparse(request: {
    readonly datastoreId: string;
    readonly vaultId: string;
  }): Promise<{ readonly accepted: boolean; readonly message?: string }>;
}

interface Imports {
  handleStartImport(input: ImportInput): Promise<ImportAcknowledgment>;
}

/** The imports are only asked for when they are needed. */
export function createReparseDispatcher(findImports: () => Imports): ReparseDispatcher {
  return {
    dispatchReparse: async ({ datastoreId, vaultId }) => {
      const { accepted, message } = await findImports().handleStartImport({
        vaultId,
        datastoreId,
        datastoreName: "",
        datastoreDescription: "",
        datasourceName: "reparse",
        importType: "manual",
        source: { type: "data", data: {} },
        forceReparse: true,
      });
      return { accepted, message };
    },
  };
}
