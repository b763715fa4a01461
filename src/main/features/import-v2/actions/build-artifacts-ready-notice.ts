/** Tells that an import has left something that others can go on with. */
export interface ArtifactsReadyNotice {
  readonly vaultId: string;
  readonly datastoreGuid: string;
  readonly operationCorrelationId?: string;
  readonly eventSequence?: number;
  readonly artifacts: readonly string[];
}

export type FinishedImport = Partial<
  Omit<ArtifactsReadyNotice, "artifacts" | "eventSequence"> & { readonly eventSequence: number | null }
> & { readonly artifactsReady?: readonly string[] };

export function buildArtifactsReadyNotice({
  vaultId,
  datastoreGuid,
  operationCorrelationId,
  eventSequence,
  artifactsReady = [],
}: FinishedImport): ArtifactsReadyNotice | null {
  if (!vaultId || !datastoreGuid || artifactsReady.length === 0) return null;
  return {
    vaultId,
    datastoreGuid,
    ...(operationCorrelationId && { operationCorrelationId }),
    ...(typeof eventSequence === "number" && { eventSequence }),
    artifacts: [...new Set(artifactsReady)],
  };
}
