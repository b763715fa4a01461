import { toVaultId } from "../../../database/vault-names.ts";

interface ExportedSource {
  readonly datastoreGuid: string;
  readonly datastoreName: string;
}

export interface RunningExport {
  readonly vaultId: string;
  /** What people call it. */
  readonly name: string;
  /** Until it is known from which it writes, none can be deleted. */
  sources?: readonly ExportedSource[];
}

const running = new Set<RunningExport>();

/** To be called by whatever writes entries of a vault as files. It has ended once the answer is called. */
export function noteRunningExport(run: RunningExport): () => void {
  running.add(run);
  return () => void running.delete(run);
}

export const listRunningExports = (): readonly string[] => Array.from(running, ({ name }) => name);

/**
 * Why a source can't be deleted now, or without a guid, its vault. An export copies texts at its beginning, but files only
 * at its end.
 */
export function findExportObstacle(vaultId: string, datastoreGuid?: string): string | undefined {
  const [exported] = [...running]
    .filter((run) => toVaultId(run.vaultId) === toVaultId(vaultId))
    .flatMap(({ name, sources }) =>
      sources
        ? sources
            .filter((source) => datastoreGuid === undefined || source.datastoreGuid === datastoreGuid)
            .map(({ datastoreName }) => `The source “${datastoreName}”`)
        : `“${name}”`,
    );
  return exported && `${exported} is being exported. Wait until that is done, or cancel it.`;
}
