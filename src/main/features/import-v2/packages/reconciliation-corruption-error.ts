import type { CommitMarker } from "./commit-marker.ts";

/** The files of a datastore contradict the journal of an interrupted commit: it must not be opened. */
export class ReconciliationCorruptionError extends Error {
  override readonly name = "ReconciliationCorruptionError";
  readonly datastoreDir: string;
  readonly marker: CommitMarker;
  readonly detail: string;

  constructor(datastoreDir: string, marker: CommitMarker, detail: string, options?: ErrorOptions) {
    const commit = `importId=${marker.importId} phase=${marker.phase}`;
    super(`Reconciliation corruption for ${commit}: ${detail}`, options);
    this.datastoreDir = datastoreDir;
    this.marker = marker;
    this.detail = detail;
  }
}
