import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import { toImportSource } from "../../../features/import-v2/archives/unpacked-source.ts";
import type { BeforeWork } from "../../../features/import-v2/orchestration/active-import.ts";
import type { ImportStarter } from "../../../features/import-v2/orchestration/import-v2-subsystem.ts";
import type { InboxImportJob } from "./mapping-policy.ts";

/** Hands a planned import to those who do it. */
export class ImportLauncher {
  readonly #starter: ImportStarter;

  constructor(starter: ImportStarter) {
    this.#starter = starter;
  }

  /** Doesn't wait for the import itself. */
  async launch(
    job: InboxImportJob,
    vaultId: string,
    beforeWork: BeforeWork,
  ): Promise<{ readonly importId: string }> {
    const input = buildInboxImportInput(job, vaultId);
    const { accepted, importId, message } = await this.#starter.handleStartImport(input, { beforeWork });
    if (!accepted) throw new Error(message || "Import was not accepted");
    return { importId };
  }
}

export function buildInboxImportInput(
  { source, archivePath, leftOut, ...job }: InboxImportJob,
  vaultId: string,
): ImportInput {
  // By the mark, others tell these imports from those that a person or a schedule has started.
  const metadata = {
    inboxDispatched: true,
    ...(archivePath && { originalSourceUri: archivePath }),
    ...(leftOut && { leftOut }),
  };
  return { vaultId, ...job, source: toImportSource(source), metadata };
}
