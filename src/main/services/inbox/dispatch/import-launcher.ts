import { basename } from "node:path";
import type { ImportInput, ImportSource } from "../../../../../shared/imports/import-input.ts";
import type { ImportStarter } from "../../../features/import-v2/orchestration/import-v2-subsystem.ts";
import type { InboxSource } from "../pipeline/inbox-artifact.ts";
import type { InboxImportJob } from "./mapping-policy.ts";

/** Hands a planned import to those who do it. */
export class ImportLauncher {
  readonly #starter: ImportStarter;

  constructor(starter: ImportStarter) {
    this.#starter = starter;
  }

  /** Doesn't wait for the import itself. */
  async launch(job: InboxImportJob, vaultId: string): Promise<{ readonly importId: string }> {
    const { accepted, importId, message } = await this.#starter.handleStartImport(
      buildInboxImportInput(job, vaultId),
    );
    if (!accepted) throw new Error(message || "Import was not accepted");
    return { importId };
  }
}

export function buildInboxImportInput(
  { source, isUnpacked, ...job }: InboxImportJob,
  vaultId: string,
): ImportInput {
  // By the mark, others tell these imports from those that a person or a schedule has started.
  const metadata = { inboxDispatched: true, ...(isUnpacked && { originalSourceUri: "" }) };
  return { vaultId, ...job, source: toImportSource(source), metadata };
}

function toImportSource(source: InboxSource): ImportSource {
  switch (source.type) {
    case "directory":
      return { type: "directory", path: source.path };
    case "file":
      return { type: "file", ...describeFile(source.path) };
    case "files":
      return { type: "files", files: source.paths.map(describeFile) };
  }
}

const describeFile = (path: string) => ({ path, name: basename(path), size: 0, mimeType: "" });
