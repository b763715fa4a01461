import type { StageLogger } from "../../../features/import-v2/framework/stage-logger.ts";
import type { ReconstructionLossinessNote } from "../packaging/package-sidecar.ts";
import type { LostFile } from "./find-source-files.ts";
import type { ArchiveResolution } from "./source-archive.ts";

export type ReconstructionEligibility =
  | {
      readonly eligible: true;
      /** For people: of which files no copy is left. */
      readonly lacks?: readonly string[];
    }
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
  /** What the folder should have, as the vault tells it. */
  readonly expected: readonly string[];
  readonly lost: readonly LostFile[];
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
  resolveArchive(datastoreId: string): Promise<ArchiveResolution>;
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
