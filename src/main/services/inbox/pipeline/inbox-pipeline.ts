import { basename } from "node:path";
import { InboxEventType } from "../../../../../shared/channels/inbox.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { InboxDispatcher } from "../dispatch/inbox-dispatcher.ts";
import type { PublishInboxEvent } from "../inbox-events.ts";
import type { InboxImports } from "../inbox-imports.ts";
import {
  type CandidateLedger,
  type CandidateRow,
  type FileContent,
  type FileIdentity,
  INTERRUPTED,
} from "../ledger/candidate-ledger.ts";
import { identifyFile, isUnchanged } from "../ledger/identify-file.ts";
import type { ArtifactResolver } from "./artifact-resolver.ts";
import { InboxSlotGate } from "./inbox-slot-gate.ts";
import { tellDuplicate, tellStart } from "./tell-duplicate.ts";

export interface InboxPipelineParts {
  readonly ledger: CandidateLedger;
  readonly copies: InboxImports["copies"];
  readonly dispatcher: Pick<InboxDispatcher, "dispatch" | "fail">;
  readonly datastoreExists: (guid: string) => boolean;
  readonly publishEvent: PublishInboxEvent;
  readonly vaultId: string;
  /** Whether the inbox lies in the vault's folder. */
  readonly isOwnInbox: boolean;
  readonly hashFile: (path: string) => Promise<FileContent>;
  readonly resolver: Pick<ArtifactResolver, "resolve">;
  readonly concurrency: number;
  /** Each file takes a place here, which its import gives back in the end. */
  readonly room: InboxSlotGate;
  /** Ends whatever is under way. Nothing is recorded of it, so that the next look at the folder begins it anew. */
  readonly signal: AbortSignal;
}

const logger = OTelLoggerFactory.getLogger("kestrune.features.inbox.pipeline");

/** Takes single files of the inbox from their arrival to the start of their import. Never fails. */
export class InboxPipeline {
  readonly #parts: InboxPipelineParts;
  readonly #limiter: InboxSlotGate;
  /** Paths of files, and the rows of those that are taken up again. */
  readonly #inFlight = new Set<string | number>();
  readonly #active = new Set<Promise<void>>();
  /** Paths of files that wait for their turn without a row that tells of them. */
  readonly #unclaimed = new Set<string>();

  constructor(parts: InboxPipelineParts) {
    this.#parts = parts;
    this.#limiter = new InboxSlotGate(parts.concurrency);
  }

  /** So many files wait for their turn of which the ledger doesn't know yet. */
  get unclaimedCount(): number {
    return this.#unclaimed.size;
  }

  /** Ends once the file is being imported, or won't be. Until there is room for its import, it waits where it is. */
  process(artifactPath: string): Promise<void> {
    return this.#guard(artifactPath, async () => {
      this.#unclaimed.add(artifactPath);
      try {
        const identity = await identifyFile(artifactPath);
        await this.#takePlace(() => this.#runChain(identity));
      } finally {
        this.#unclaimed.delete(artifactPath);
      }
    });
  }

  /** Takes up again a file whose import has failed. Its row is pending by now. */
  resume(row: CandidateRow): Promise<void> {
    return this.#guard(row.artifact_path, () => this.#takePlace(() => this.#resumeRow(row)), row._id);
  }

  /** Those of the files of which nothing is known yet. They are not read for it. */
  async leaveOutSeen<File extends FileIdentity>(files: readonly File[]): Promise<File[]> {
    const { ledger, isOwnInbox } = this.#parts;
    const found = await ledger.fastPaths(files);
    const unseen = files.filter((_, index) => found[index] === null);
    return isOwnInbox ? ledger.followMoved(unseen) : unseen;
  }

  async drain(): Promise<void> {
    while (this.#active.size > 0) await Promise.all(this.#active);
  }

  async #guard(
    artifactPath: string,
    work: () => Promise<void>,
    key: string | number = artifactPath,
  ): Promise<void> {
    if (this.#inFlight.has(key)) {
      logger.debug("Inbox pipeline: skip — already in-flight", { artifactPath });
      return;
    }
    this.#inFlight.add(key);
    const run = this.#contain(artifactPath, work);
    this.#active.add(run);
    await run;
    this.#active.delete(run);
    this.#inFlight.delete(key);
  }

  async #contain(artifactPath: string, work: () => Promise<void>): Promise<void> {
    const { signal } = this.#parts;
    try {
      await work();
    } catch (error) {
      if (signal.aborted) logger.debug("Inbox pipeline: left for later", { artifactPath });
      else logger.error("Inbox pipeline: unexpected error processing artifact", { artifactPath, error });
    }
  }

  /** The work says whether an import keeps the place. */
  async #takePlace(work: () => Promise<boolean>): Promise<void> {
    const { room, signal } = this.#parts;
    await room.acquire(signal);
    let isKept = false;
    try {
      isKept = await this.#limiter.run(async () => {
        signal.throwIfAborted();
        return work();
      });
    } finally {
      if (!isKept) room.release();
    }
  }

  async #runChain(identity: FileIdentity): Promise<boolean> {
    const { copies, ledger, datastoreExists, publishEvent } = this.#parts;
    const { artifactPath, sizeBytes, mtimeMs } = identity;
    const status = await ledger.fastPath(artifactPath, sizeBytes, mtimeMs);
    if (status) {
      logger.debug("Inbox pipeline: skip — fast-path hit", { artifactPath, status });
      return false;
    }
    const content = await this.#read(identity);
    if (!isUnchanged(identity, content)) {
      // Whoever watches the folder hears of it once it is written, or the next look finds it.
      logger.debug("Inbox pipeline: skip — changed while it waited or was read", { artifactPath });
      return false;
    }
    await this.#readUnread(sizeBytes);
    const { contentSha256 } = content;
    const claim = await ledger.claim(content, datastoreExists);
    this.#unclaimed.delete(artifactPath);
    copies.delete(artifactPath);
    if (claim.outcome === "in-flight") {
      copies.set(artifactPath, content);
      logger.debug("Inbox pipeline: skip — another claim won", { artifactPath, contentSha256 });
      return false;
    }
    if (claim.outcome === "duplicate") {
      tellDuplicate(publishEvent, content);
      return false;
    }
    tellStart(publishEvent, content);
    return this.#import(content, claim.id);
  }

  async #resumeRow(row: CandidateRow): Promise<boolean> {
    const { artifact_path: artifactPath, content_sha256: contentSha256, _id: ledgerRowId } = row;
    const candidate = { ledgerRowId, contentSha256, correlationId: contentSha256 };
    this.#parts.publishEvent(InboxEventType.RUN_STARTED, { correlationId: contentSha256, artifactPath });
    const identity = await identifyFile(artifactPath).catch(() => null);
    const known = { artifactPath, sizeBytes: row.size_bytes, mtimeMs: row.mtime_ms };
    if (isUnchanged(known, identity)) {
      return this.#import({ ...known, contentSha256 }, ledgerRowId, row.datastore_guid ?? undefined);
    }
    const reason = identity ? "The file has changed since" : "The file is no longer there";
    await this.#parts.dispatcher.fail({ ...candidate, artifactName: basename(artifactPath) }, reason);
    return identity !== null && this.#runChain(identity);
  }

  /** Whatever cuts it off ends the file's task as well. */
  async #import(content: FileContent, ledgerRowId: number, incompleteDatastore?: string): Promise<boolean> {
    const { dispatcher, publishEvent, signal } = this.#parts;
    const { artifactPath, contentSha256: correlationId } = content;
    const artifactName = basename(artifactPath);
    try {
      return await this.#handOver(content, ledgerRowId, incompleteDatastore);
    } catch (error) {
      if (signal.aborted) {
        publishEvent(InboxEventType.IMPORT_FAILED, { correlationId, reason: INTERRUPTED, artifactName });
      } else {
        const candidate = { ledgerRowId, contentSha256: correlationId, correlationId, artifactName };
        await dispatcher.fail(candidate, messageOf(error));
      }
      throw error;
    }
  }

  async #handOver(content: FileContent, ledgerRowId: number, incompleteDatastore?: string): Promise<boolean> {
    const { dispatcher, publishEvent, resolver, signal, vaultId } = this.#parts;
    const { artifactPath, contentSha256 } = content;
    const resolution = await resolver.resolve(content);
    if ("unsupported" in resolution) {
      await this.#recordUnsupported(content, resolution.unsupported);
      return false;
    }
    const candidate = { ledgerRowId, contentSha256, correlationId: contentSha256 };
    if ("obstacle" in resolution) {
      await dispatcher.fail({ ...candidate, artifactName: basename(artifactPath) }, resolution.obstacle);
      return false;
    }
    const { artifact } = resolution;
    const { plugin } = artifact;
    publishEvent(InboxEventType.FILE_DETECTED, { correlationId: contentSha256, artifactPath, plugin });
    return dispatcher.dispatch({ ...candidate, artifact, vaultId, incompleteDatastore, signal });
  }

  /** Their copies would count as new. */
  async #readUnread(sizeBytes: number): Promise<void> {
    const { hashFile, ledger, signal } = this.#parts;
    for (const { _id: id, artifact_path: artifactPath, mtime_ms: mtimeMs } of ledger.listUnread(sizeBytes)) {
      const content = await hashFile(artifactPath).catch(() => signal.throwIfAborted());
      if (content && isUnchanged({ artifactPath, sizeBytes, mtimeMs }, content)) {
        await ledger.noteContent(id, content.contentSha256);
      }
    }
  }

  async #read(identity: FileIdentity): Promise<FileContent> {
    const { artifactPath } = identity;
    const copy = this.#findCopy(identity);
    if (copy && isUnchanged(copy, await identifyFile(artifactPath))) return copy;
    return this.#parts.hashFile(artifactPath);
  }

  #findCopy(file: FileIdentity): FileContent | undefined {
    const copy = this.#parts.copies.get(file.artifactPath);
    return isUnchanged(file, copy) ? copy : undefined;
  }

  async #recordUnsupported(content: FileContent, reason: string): Promise<void> {
    const { ledger, publishEvent } = this.#parts;
    const { artifactPath, contentSha256: correlationId } = content;
    await ledger.markUnsupported({ ...content, reason });
    publishEvent(InboxEventType.UNSUPPORTED_SKIPPED, { correlationId, artifactPath, reason });
    logger.info("Inbox pipeline: unsupported artifact", { artifactPath, reason });
  }
}
