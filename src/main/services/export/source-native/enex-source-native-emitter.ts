/*
 * Hands the kept source files of a datastore out again, copied byte for byte and not rebuilt from
 * blocks. `canReconstruct` and `emit` both resolve the archive and accept only the type "files".
 * The first answers a failure with a reason, the second throws, as by then an export is under way.
 */
import { copySourceFiles } from "./copy-source-files.ts";
import {
  checkFiles,
  type GetVaultInfra,
  mapResolutionErrorToEligibility,
  resolveArchive,
} from "./source-archive.ts";
import type {
  EmitRequest,
  ReconstructionEligibility,
  SourceNativeEmitResult,
  SourceNativeEmitter,
} from "./source-native-emitter.ts";

/** Gives Evernote's export files back as they were imported. */
export class EnexSourceNativeEmitter implements SourceNativeEmitter {
  readonly datasource = "evernote";
  readonly wireFormat = "enex";
  readonly version = "1.0.0";
  readonly #getVaultInfra: GetVaultInfra;

  constructor({ getVaultInfra }: { readonly getVaultInfra: GetVaultInfra }) {
    this.#getVaultInfra = getVaultInfra;
  }

  resolveArchive(datastoreId: string) {
    return resolveArchive(this.#getVaultInfra, datastoreId);
  }

  async canReconstruct(datastoreId: string): Promise<ReconstructionEligibility> {
    const resolution = await this.resolveArchive(datastoreId);
    if (!resolution.ok) return mapResolutionErrorToEligibility(resolution.error);
    const { source } = resolution;
    if (source.type === "files") return checkFiles(source);
    const detail = `Source archive type '${source.type}' is not supported by the Evernote emitter (expected 'files').`;
    return { eligible: false, reason: "no-source-archive", detail };
  }

  /**
   * Resolves the archive anew, so it doesn't depend on an earlier answer of `canReconstruct`.
   */
  async emit({ datastoreId, outputDir, logger, signal }: EmitRequest): Promise<SourceNativeEmitResult> {
    const resolution = await this.resolveArchive(datastoreId);
    if (!resolution.ok) {
      const { code, message } = resolution.error;
      throw new Error(
        `EnexSourceNativeEmitter.emit: source archive could not be resolved (${code}): ${message}`,
      );
    }
    const { type, lost } = resolution.source;
    if (type !== "files") {
      throw new Error(
        `EnexSourceNativeEmitter.emit: archive type '${type}' is not supported (expected 'files'). canReconstruct should have rejected this.`,
      );
    }
    // Taken from the archive and not from the copies, so that the two can be compared.
    const expected = resolution.source.files.map(({ name }) => name);
    // Copies one file after the other and rejects at the first that fails or when `signal` aborts.
    // Files copied until then stay in the folder.
    const files = await copySourceFiles(resolution.source, outputDir, signal);
    const details = { datastoreId, fileCount: files.length };
    logger.info("EnexSourceNativeEmitter: emit complete", details);
    return { files, expected, lost, reconstructionLossiness: [], wireFormatVersion: "enex-4" };
  }
}
