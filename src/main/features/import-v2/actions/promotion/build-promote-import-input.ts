import type { ImportInput } from "../../../../../../shared/imports/import-input.ts";
import type { FileReference, PromoteTarget } from "./file-reference.ts";

export interface PromoteRefusal {
  readonly errorCode: string;
  readonly reason: string;
}

export function buildPromoteImportInput(
  { path, filename, sizeBytes, mimeType, extension }: FileReference,
  promoteTarget: PromoteTarget | undefined,
  requestedDatasource: string | undefined,
): ImportInput | PromoteRefusal {
  const datasourceName = requestedDatasource || promoteTarget?.datasource;
  if (!datasourceName) {
    const reason = "This file is not recognized as a promotable source. Choose a datasource to import it.";
    return { errorCode: "NO_PROMOTE_TARGET", reason };
  }
  const { sourceType = "file" } = promoteTarget ?? {};
  if (sourceType !== "file") {
    const reason = `Importing a "${sourceType}" source is not yet supported for promotion.`;
    return { errorCode: "UNSUPPORTED_SOURCE_TYPE", reason };
  }
  if (sizeBytes === null) {
    return { errorCode: "UNREADABLE", reason: "This file is not readable and cannot be imported." };
  }
  return {
    datastoreName: filename,
    datastoreDescription: `Imported from ${filename}`,
    datasourceName,
    importType: "manual",
    source: {
      type: "file",
      path,
      name: filename,
      size: sizeBytes,
      mimeType: mimeType || extension || "application/octet-stream",
    },
  };
}
