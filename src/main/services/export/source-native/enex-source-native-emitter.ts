import { copyArchived } from "./copy-archived.ts";
import {
  findArchiveSizeMismatch,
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
    const { dataDir, manifest } = resolution.source;
    const { type, files = [] } = manifest.archive;
    if (type !== "files") {
      const detail = `Source archive type '${type}' is not supported by the Evernote emitter (expected 'files').`;
      return { eligible: false, reason: "no-source-archive", detail };
    }
    return (await findArchiveSizeMismatch(dataDir, files)) ?? { eligible: true };
  }

  async emit({ datastoreId, outputDir, logger, signal }: EmitRequest): Promise<SourceNativeEmitResult> {
    const resolution = await this.resolveArchive(datastoreId);
    if (!resolution.ok) {
      const { code, message } = resolution.error;
      throw new Error(
        `EnexSourceNativeEmitter.emit: source archive could not be resolved (${code}): ${message}`,
      );
    }
    const { dataDir, manifest } = resolution.source;
    const { type, files: archived = [] } = manifest.archive;
    if (type !== "files") {
      throw new Error(
        `EnexSourceNativeEmitter.emit: archive type '${type}' is not supported (expected 'files'). canReconstruct should have rejected this.`,
      );
    }
    const files = [];
    for (const file of archived) files.push(await copyArchived(dataDir, outputDir, file, signal));
    const details = { datastoreId, fileCount: files.length };
    logger.info("EnexSourceNativeEmitter: emit complete", details);
    return { files, reconstructionLossiness: [], wireFormatVersion: "enex-4" };
  }
}
