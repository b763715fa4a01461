import type { StageLogger } from "../../../features/import-v2/framework/stage-logger.ts";
import type { ReprocessResolution } from "../../../features/import-v2/orchestration/reprocess/resolve-reprocess-source.ts";
import type { ReconstructionLossinessNote } from "../packaging/package-sidecar.ts";

export type ReconstructionEligibility =
  | { readonly eligible: true }
  | {
      readonly eligible: false;
      readonly reason: "no-source-archive" | "archive-corrupted" | "missing-provenance";
      readonly detail?: string;
    };

export interface EmittedFile {
  /** Of a file, or of a folder with all that is in it. */
  readonly path: string;
  readonly sizeBytes: number;
  readonly bytesMatchSourceArchive: boolean;
}

export interface SourceNativeEmitResult {
  readonly files: readonly EmittedFile[];
  readonly reconstructionLossiness: readonly ReconstructionLossinessNote[];
  readonly wireFormatVersion?: string;
}

export interface EmitRequest {
  /** The datastore's guid. */
  readonly datastoreId: string;
  /** A new and empty folder. */
  readonly outputDir: string;
  readonly logger: Pick<StageLogger, "info">;
  readonly signal?: AbortSignal | undefined;
}

/** Gives datastores of one datasource back in the format from which they were imported. */
export interface SourceNativeEmitter {
  readonly datasource: string;
  readonly wireFormat: string;
  readonly version: string;
  canReconstruct(datastoreId: string): Promise<ReconstructionEligibility>;
  emit(request: EmitRequest): Promise<SourceNativeEmitResult>;
  resolveArchive(datastoreId: string): Promise<ReprocessResolution>;
}

export class SourceNativeEmitterRegistry {
  readonly #emitters = new Map<string, SourceNativeEmitter>();

  /** Replaces an earlier one of the same datasource. */
  register(emitter: SourceNativeEmitter): void {
    this.#emitters.set(emitter.datasource, emitter);
  }

  list(): SourceNativeEmitter[] {
    return [...this.#emitters.values()];
  }

  getByDatasource(datasource: string): SourceNativeEmitter | undefined {
    return this.#emitters.get(datasource);
  }
}
