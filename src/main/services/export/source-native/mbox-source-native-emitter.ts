import { createWriteStream } from "node:fs";
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { copySourceFiles } from "./copy-source-files.ts";
import { REASSEMBLY_NOTE, reassembleMboxFromBlocks } from "./mbox-reassembly.ts";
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
import type { StoredMail, StoredMails } from "./stored-mails.ts";

export interface MailReader {
  find(datastoreGuid: string): Promise<StoredMails>;
  read(blockIds: readonly number[]): Promise<readonly StoredMail[]>;
}

const WIRE_FORMAT_VERSION = "rfc4155";
const MAILBOX_TYPES: readonly string[] = ["file", "directory"];
const REASSEMBLED = "archive.mbox";
const MAILS_AT_ONCE = 20;

/** Gives mail archives back as they were imported or, when they are gone, puts them together from stored messages. */
export class MboxSourceNativeEmitter implements SourceNativeEmitter {
  readonly datasource = "mbox";
  readonly wireFormat = "mbox";
  readonly version = "1.0.0";
  readonly #getVaultInfra: GetVaultInfra;
  readonly #mails: MailReader;

  constructor({
    getVaultInfra,
    mails,
  }: { readonly getVaultInfra: GetVaultInfra; readonly mails: MailReader }) {
    this.#getVaultInfra = getVaultInfra;
    this.#mails = mails;
  }

  resolveArchive(datastoreId: string) {
    return resolveArchive(this.#getVaultInfra, datastoreId);
  }

  async canReconstruct(datastoreId: string): Promise<ReconstructionEligibility> {
    const resolution = await this.resolveArchive(datastoreId);
    if (!resolution.ok) {
      const answer = mapResolutionErrorToEligibility(resolution.error);
      return answer.reason === "no-source-archive" ? this.checkReassemblyEligibility(datastoreId) : answer;
    }
    const { type } = resolution.source;
    if (MAILBOX_TYPES.includes(type)) return checkFiles(resolution.source);
    const detail = `Source archive type '${type}' is not supported by the Mbox archive-copy emitter (expected 'file' or 'directory').`;
    return { eligible: false, reason: "no-source-archive", detail };
  }

  async checkReassemblyEligibility(datastoreId: string): Promise<ReconstructionEligibility> {
    const { blockIds, missingCount } = await this.#mails.find(datastoreId);
    const total = blockIds.length + missingCount;
    if (total === 0) return { eligible: false, reason: "no-source-archive" };
    if (missingCount === 0) return { eligible: true };
    const detail = `${missingCount} of ${total} email blocks lack raw RFC822 content. Re-import the datastore to repopulate provenance.`;
    return { eligible: false, reason: "missing-provenance", detail };
  }

  async emit(request: EmitRequest): Promise<SourceNativeEmitResult> {
    const { datastoreId, outputDir, logger, signal } = request;
    const resolution = await this.resolveArchive(datastoreId);
    if (!resolution.ok) return this.emitViaReassembly(request);
    const { type: archiveType, lost } = resolution.source;
    if (!MAILBOX_TYPES.includes(archiveType)) {
      throw new Error(
        `MboxSourceNativeEmitter.emit: archive type '${archiveType}' is not supported (expected 'file' or 'directory'). canReconstruct should have rejected this.`,
      );
    }
    const expected = resolution.source.files.map(({ name }) => name);
    const files = await copySourceFiles(resolution.source, outputDir, signal);
    const details = { datastoreId, archiveType, fileCount: files.length };
    logger.info("MboxSourceNativeEmitter: emit complete", details);
    return { files, expected, lost, reconstructionLossiness: [], wireFormatVersion: WIRE_FORMAT_VERSION };
  }

  async emitViaReassembly({
    datastoreId,
    outputDir,
    logger,
    signal,
  }: EmitRequest): Promise<SourceNativeEmitResult> {
    const { blockIds, missingCount } = await this.#mails.find(datastoreId);
    // The vault may have been changed since the datastore was found to be complete.
    if (blockIds.length === 0 || missingCount > 0) {
      throw new Error("The messages of the archive are no longer all there");
    }
    const path = join(outputDir, REASSEMBLED);
    await pipeline(
      reassembleMboxFromBlocks(this.#readMails(blockIds)),
      createWriteStream(path, { flags: "wx" }),
      { signal },
    );
    const { size: sizeBytes } = await stat(path);
    const details = { datastoreId, blockCount: blockIds.length, outputBytes: sizeBytes };
    logger.info("MboxSourceNativeEmitter: emit complete (reassembly)", details);
    return {
      files: [{ path, sizeBytes, bytesMatchSourceArchive: false }],
      expected: [REASSEMBLED],
      lost: [],
      reconstructionLossiness: [REASSEMBLY_NOTE],
      wireFormatVersion: WIRE_FORMAT_VERSION,
    };
  }

  async *#readMails(blockIds: readonly number[]): AsyncGenerator<StoredMail> {
    for (let start = 0; start < blockIds.length; start += MAILS_AT_ONCE) {
      const wanted = blockIds.slice(start, start + MAILS_AT_ONCE);
      const mails = await this.#mails.read(wanted);
      if (mails.length < wanted.length) throw new Error("A message of the archive is gone");
      yield* mails;
    }
  }
}
