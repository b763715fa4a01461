import { basename } from "node:path";
import { InboxEventType } from "../../../../../shared/channels/inbox.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { InboxDispatcher } from "../dispatch/inbox-dispatcher.ts";
import type { PublishInboxEvent } from "../inbox-events.ts";
import type { CandidateLedger, CandidateRow, FileContent, FileIdentity } from "../ledger/candidate-ledger.ts";
import { identifyFile, isUnchanged } from "../ledger/identify-file.ts";
import type { ArtifactResolver } from "./artifact-resolver.ts";
import { InboxSlotGate } from "./inbox-slot-gate.ts";

export interface InboxPipelineParts {
  readonly ledger: CandidateLedger;
  readonly dispatcher: Pick<InboxDispatcher, "dispatch" | "fail" | "whenCalm">;
  readonly datastoreExists: (guid: string) => boolean;
  readonly publishEvent: PublishInboxEvent;
  readonly vaultId: string;
  readonly hashFile: (path: string) => Promise<FileContent>;
  readonly resolver: Pick<ArtifactResolver, "resolve">;
  readonly concurrency: number;
  /** Ends whatever is under way. Nothing is recorded of it, so that the next look at the folder begins it anew. */
  readonly signal: AbortSignal;
}

const logger = OTelLoggerFactory.getLogger("kestrune.features.inbox.pipeline");

/** Takes single files of the inbox from their arrival to the start of their import. Never fails. */
export class InboxPipeline {
  readonly #parts: InboxPipelineParts;
  readonly #limiter: InboxSlotGate;
  readonly #retries = new InboxSlotGate(1);
  readonly #inFlightPaths = new Set<string>();
  readonly #active = new Set<Promise<void>>();

  constructor(parts: InboxPipelineParts) {
    this.#parts = parts;
    this.#limiter = new InboxSlotGate(parts.concurrency);
  }

  /** Ends once the file is being imported, or won't be. Who has just looked at it can say what it is like. */
  process(artifactPath: string, known?: FileIdentity): Promise<void> {
    return this.#guard(artifactPath, async () => this.#runChain(known ?? (await identifyFile(artifactPath))));
  }

  /**
   * Takes up again a file whose import has failed. Its row is pending by now. Of many files, each has its turn once there
   * is room for its import.
   */
  resume(row: CandidateRow): Promise<void> {
    return this.#retries.run(async () => {
      await this.#parts.dispatcher.whenCalm();
      await this.#guard(row.artifact_path, () => this.#resumeRow(row));
    });
  }

  /** Those of the files of which nothing is known yet. They are not read for it. */
  async leaveOutSeen<File extends FileIdentity>(files: readonly File[]): Promise<File[]> {
    const found = await this.#parts.ledger.fastPaths(files);
    return files.filter((_, index) => found[index] === null);
  }

  async drain(): Promise<void> {
    while (this.#active.size > 0) await Promise.all(this.#active);
  }

  async #guard(artifactPath: string, work: () => Promise<void>): Promise<void> {
    if (this.#inFlightPaths.has(artifactPath)) {
      logger.debug("Inbox pipeline: skip — already in-flight", { artifactPath });
      return;
    }
    this.#inFlightPaths.add(artifactPath);
    const run = this.#limiter.run(() => this.#contain(artifactPath, work));
    this.#active.add(run);
    await run;
    this.#active.delete(run);
    this.#inFlightPaths.delete(artifactPath);
  }

  async #contain(artifactPath: string, work: () => Promise<void>): Promise<void> {
    const { signal } = this.#parts;
    if (signal.aborted) return;
    try {
      await work();
    } catch (error) {
      if (signal.aborted) logger.debug("Inbox pipeline: left for later", { artifactPath });
      else logger.error("Inbox pipeline: unexpected error processing artifact", { artifactPath, error });
    }
  }

  async #runChain(identity: FileIdentity): Promise<void> {
    const { ledger, datastoreExists, hashFile, publishEvent } = this.#parts;
    const { artifactPath, sizeBytes, mtimeMs } = identity;
    const status = await ledger.fastPath(artifactPath, sizeBytes, mtimeMs);
    if (status) {
      logger.debug("Inbox pipeline: skip — fast-path hit", { artifactPath, status });
      return;
    }
    const content = await hashFile(artifactPath);
    if (!isUnchanged(identity, content)) {
      // Whoever watches the folder hears of it once it is written.
      logger.debug("Inbox pipeline: skip — changed while it was read", { artifactPath });
      return;
    }
    const { contentSha256 } = content;
    const claim = await ledger.claim(content, datastoreExists);
    if (claim.outcome === "in-flight") {
      logger.debug("Inbox pipeline: skip — another claim won", { artifactPath, contentSha256 });
      return;
    }
    publishEvent(InboxEventType.RUN_STARTED, { correlationId: contentSha256, artifactPath });
    logger.info("Inbox pipeline: processing artifact", { artifactPath, contentSha256 });
    if (claim.outcome === "duplicate") {
      const duplicate = { correlationId: contentSha256, contentSha256, artifactPath };
      publishEvent(InboxEventType.DUPLICATE_SKIPPED, duplicate);
      logger.info("Inbox pipeline: duplicate skipped", { artifactPath, contentSha256 });
      return;
    }
    await this.#import(content, claim.id);
  }

  async #resumeRow(row: CandidateRow): Promise<void> {
    const { artifact_path: artifactPath, content_sha256: contentSha256, _id: ledgerRowId } = row;
    const candidate = { ledgerRowId, contentSha256, correlationId: contentSha256 };
    const identity = await identifyFile(artifactPath).catch(() => null);
    const known = { artifactPath, sizeBytes: row.size_bytes, mtimeMs: row.mtime_ms };
    if (isUnchanged(known, identity)) {
      return this.#import({ ...known, contentSha256 }, ledgerRowId, row.datastore_guid ?? undefined);
    }
    const reason = identity ? "The file has changed since" : "The file is no longer there";
    await this.#parts.dispatcher.fail({ ...candidate, artifactName: basename(artifactPath) }, reason);
    if (identity) await this.#runChain(identity);
  }

  async #import(content: FileContent, ledgerRowId: number, incompleteDatastore?: string): Promise<void> {
    const { dispatcher, publishEvent, resolver, vaultId } = this.#parts;
    const { artifactPath, contentSha256 } = content;
    const resolution = await resolver.resolve(content);
    if ("unsupported" in resolution) return this.#recordUnsupported(content, resolution.unsupported);
    const candidate = { ledgerRowId, contentSha256, correlationId: contentSha256 };
    if ("obstacle" in resolution) {
      return dispatcher.fail({ ...candidate, artifactName: basename(artifactPath) }, resolution.obstacle);
    }
    const { artifact } = resolution;
    const { plugin } = artifact;
    publishEvent(InboxEventType.FILE_DETECTED, { correlationId: contentSha256, artifactPath, plugin });
    await dispatcher.dispatch({ ...candidate, artifact, vaultId, incompleteDatastore });
  }

  async #recordUnsupported(content: FileContent, reason: string): Promise<void> {
    const { ledger, publishEvent } = this.#parts;
    const { artifactPath, contentSha256: correlationId } = content;
    await ledger.markUnsupported({ ...content, reason });
    publishEvent(InboxEventType.UNSUPPORTED_SKIPPED, { correlationId, artifactPath, reason });
    logger.info("Inbox pipeline: unsupported artifact", { artifactPath, reason });
  }
}
