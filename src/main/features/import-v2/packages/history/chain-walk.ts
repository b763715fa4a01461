/*
 * Verifies the stored snapshots of a datastore from its newest event backwards: undoes the events'
 * changes in a temporary database and compares each state with the `blocks.csv` stored of it.
 * Callers await `verify` for one event after the other, with falling sequences, and call `close`
 * at the end. The rebuilt state, the open diff and known hashes are kept between the calls, so the
 * way back is gone only once. An event is spared the comparison when its earlier proof still
 * holds, or when a legacy diff lies on the way. What matches is stamped with a marker.
 */
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { RECOMMENDED_BATCH_SIZE } from "../../../../libs/pages.ts";
import { pathExists } from "../../../../libs/path-exists.ts";
import type { TempDatabase } from "../../framework/temp-database.ts";
import type { TempDbManager } from "../../framework/temp-db-manager.ts";
import { readEventMetadata } from "../data-archive-marker.ts";
import { eventPackageDir } from "../event-folders.ts";
import { BLOCKS_CSV_FILENAME } from "../event-package.ts";
import { hasWholeSnapshot } from "../examine-snapshot.ts";
import { applyBackwardDelta } from "./apply-backward-delta.ts";
import { BlockDigests, hashTempDbState } from "./block-digests.ts";
import type { Cancellation } from "./cancellation.ts";
import { DiffStream } from "./diff-stream.ts";
import { listEventsBetween } from "./event-chain.ts";
import { findReconstructableTip } from "./find-reconstructable-tip.ts";
import { hashDiff, hasLegacyDiff } from "./hash-diff.ts";
import { loadSnapshotCsv } from "./load-blocks-csv.ts";
import { reconstructBlockState } from "./reconstruct-block-state.ts";
import type { StateHash } from "./rolling-snapshot-hash.ts";
import { SnapshotDrift } from "./snapshot-drift.ts";
import {
  type DiffHash,
  type LinkVerification,
  VERIFIER_VERSION,
  type VerificationMarker,
  VerificationMarkerSchema,
} from "./verification-marker.ts";
import { writeMetadataVerificationMarker, writeVerificationMarker } from "./write-verification-marker.ts";

/** A datastore whose history is verified, and what the work needs. */
export interface ChainOfDatastore {
  readonly vaultDb: QueryConnection;
  readonly datastoreGuid: string;
  /** The datastore's row in the vault. */
  readonly datastoreId: number;
  readonly datastoreDir: string;
  readonly tempDbManager: TempDbManager;
  readonly pageSize?: number;
  readonly signal?: Cancellation;
  /** From before the vault was rebuilt, which knows nothing of them. The latest comes first. */
  readonly formerEvents?: readonly number[];
}

/** An event can't be verified at all. */
export class ChainVerificationError extends Error {
  override readonly name = "ChainVerificationError";
}

/** The state that the walk has come back to. */
interface RebuiltState {
  readonly tempDb: TempDatabase;
  readonly digests: BlockDigests;
  /**
   * Hears of each batch of undone changes and is then led to the next snapshot. While it is none,
   * that snapshot needs no hashing of its own.
   */
  readonly drift: SnapshotDrift;
}

type Finding = Omit<LinkVerification, "verifiedAt" | "verifierVersion">;

const log = OTelLoggerFactory.getLogger("kestrune.datastore.verification");

/**
 * Goes back through a datastore's history once, and compares what the later events make of each state with the snapshot
 * that was stored of it. To be used in a thread.
 */
export class ChainWalk {
  readonly #chain: ChainOfDatastore;
  readonly #tip: number;
  readonly #diffs = new DiffStream();
  readonly #diffHashes = new Map<number, DiffHash>();
  /** What leads back from the newest event to `#listedTo`, the latest first. */
  readonly #events: number[] = [];
  #listedTo: number;
  /** The events whose snapshots tell what the newest state leads back to. */
  readonly #proven: Set<number>;
  #state: RebuiltState | undefined;
  /** The event whose state is rebuilt. */
  #position: number;
  /**
   * Never goes back to false: what lies before a legacy diff can only be reached through it, so it
   * counts as legacy as well.
   */
  #isLegacy = false;
  #failure: unknown;

  constructor(chain: ChainOfDatastore, tip: number) {
    this.#chain = chain;
    this.#tip = tip;
    this.#listedTo = tip;
    this.#position = tip;
    // The tip is the ground that the proofs stand on, so it counts as proven from the start.
    this.#proven = new Set([tip]);
  }

  /** Stamps the event unless its snapshot differs from the rebuilt state. Of several events, the latest comes first. */
  async verify(sequence: number): Promise<LinkVerification> {
    const { datastoreDir, datastoreGuid, pageSize = RECOMMENDED_BATCH_SIZE, vaultDb } = this.#chain;
    // Taken before any file is read. A file that changes during the work then has a later ctime,
    // and `#extendProof` won't rely on this marker.
    const verifiedAt = Date.now();
    const events = await this.#listEventsAfter(sequence);
    const kind = this.#isLegacy ? "legacy" : "v2";
    log.info("Verifying link", { datastoreGuid, sequence, tip: this.#tip, kind, pageSize });
    const csvPath = await this.#findSnapshot(sequence);
    const found = this.#isLegacy
      ? await this.#readLegacy(sequence, csvPath)
      : ((await this.#extendProof(sequence, events)) ?? (await this.#compare(sequence, csvPath, events)));
    const verification = { ...found, verifiedAt, verifierVersion: VERIFIER_VERSION };
    // A mismatch is returned, not thrown. The event stays out of `#proven`, so that no earlier one
    // can lean on it.
    if (!found.match) return verification;
    this.#proven.add(sequence);
    if (this.#chain.formerEvents?.includes(sequence)) {
      await writeMetadataVerificationMarker(datastoreDir, sequence, verification);
    } else {
      await writeVerificationMarker(vaultDb, this.#chain, sequence, verification);
    }
    return verification;
  }

  async close(): Promise<void> {
    await this.#diffs.close();
    if (this.#state) await this.#discard(this.#state.tempDb);
  }

  async #listEventsAfter(sequence: number): Promise<readonly number[]> {
    if (sequence < this.#listedTo) {
      // With the tip at 9, `verify(7)` lists 9 and 8, and `verify(4)` then adds 7, 6 and 5 behind
      // them, so the whole stays in falling order.
      const events = await listEventsBetween({ ...this.#chain, after: sequence, last: this.#listedTo });
      for (const event of events) this.#isLegacy ||= await hasLegacyDiff(this.#chain.datastoreDir, event);
      this.#events.push(...events);
      this.#listedTo = sequence;
    }
    // Reaches up to the tip, not just to the event verified before, as the marker names the whole
    // way.
    return this.#events.filter((event) => event > sequence);
  }

  /**
   * An event that was once proven from a later one needs no other proof than that of the later one, as long as nobody has
   * touched the files. So a datastore that is synchronised every day is not read whole every day.
   */
  async #extendProof(sequence: number, events: readonly number[]): Promise<Finding | undefined> {
    const earlier = await this.#readEarlierProof(sequence);
    // The newest event that the earlier proof went back from, as the hashes are stored with the
    // oldest first. Without any, there is nothing to lean on.
    const base = earlier?.verifiedDiffHashes.at(-1)?.sequence;
    if (!earlier || base === undefined || !this.#proven.has(base)) return undefined;
    const verifiedDiffHashes = await this.#hashDiffs(events);
    // Say event 5 was proven from 7, and the tip is now 9. The hashes of 6 and 7 must be the same
    // as then; 8 and 9 are covered because 7 was proven in this walk.
    const known = verifiedDiffHashes.filter((diff) => diff.sequence <= base);
    if (!isDeepStrictEqual(known, [...earlier.verifiedDiffHashes])) return undefined;
    for (const snapshot of [sequence, base]) {
      // Equal diffs say nothing about the snapshots at both ends. Their ctime does, without
      // reading them: it moves with each write and, unlike mtime, can't be set at will. A missing
      // file counts as touched.
      const file = await stat(this.#snapshotPath(snapshot)).catch(() => undefined);
      if (!file || file.ctimeMs >= earlier.verifiedAt) return undefined;
    }
    const { verdict, snapshotHash, blockCount } = earlier;
    return { verdict, snapshotHash, blockCount, verifiedDiffHashes, match: true };
  }

  async #readEarlierProof(sequence: number): Promise<VerificationMarker | undefined> {
    const metadata = await readEventMetadata(this.#chain.datastoreDir, sequence);
    const { data: marker } = VerificationMarkerSchema.safeParse(metadata?.verification);
    // A legacy verdict proves nothing about the way back, and a new verifier version makes earlier
    // markers worthless, so that their events are compared anew.
    const isOfUse = marker?.verdict === "v2-invertibility" && marker.verifierVersion === VERIFIER_VERSION;
    return isOfUse ? marker : undefined;
  }

  async #findSnapshot(sequence: number): Promise<string> {
    const { datastoreGuid } = this.#chain;
    const path = this.#snapshotPath(sequence);
    if (await pathExists(path)) return path;
    const link = `${this.#isLegacy ? "legacy link" : "link"} ${sequence} of '${datastoreGuid}'`;
    throw new ChainVerificationError(
      `Cannot verify ${link}: stored snapshot blocks.csv is missing (${path}).`,
    );
  }

  async #compare(sequence: number, csvPath: string, events: readonly number[]): Promise<Finding> {
    const { datastoreGuid, signal } = this.#chain;
    const { digests, drift } = await this.#goBack(sequence, events);
    await drift.goTo(csvPath, signal);
    const rebuilt = digests.hash();
    // Without drift, the rebuilt hash stands for the stored one and the match is certain.
    // Otherwise the snapshot is loaded into a database of its own, and hash and count decide, not
    // the drift.
    const stored = drift.isNone
      ? rebuilt
      : await this.#hashSnapshot(`verify-snapshot-${datastoreGuid}-${sequence}`, csvPath);
    const match = rebuilt.hash === stored.hash && rebuilt.blockCount === stored.blockCount;
    if (!match) {
      log.warn("v2 verification MISMATCH — no v2-invertibility marker written", {
        datastoreGuid,
        sequence,
        reconstructedHash: rebuilt.hash,
        snapshotHash: stored.hash,
        reconstructedCount: rebuilt.blockCount,
        snapshotCount: stored.blockCount,
      });
    }
    return {
      verdict: "v2-invertibility",
      snapshotHash: stored.hash,
      blockCount: stored.blockCount,
      verifiedDiffHashes: await this.#hashDiffs(events),
      match,
    };
  }

  /**
   * Compares nothing: takes the hash of the snapshot and of the event's own diff, not of later
   * ones. So it never reports a mismatch, and only fails when something can't be read.
   */
  async #readLegacy(sequence: number, csvPath: string): Promise<Finding> {
    const { datastoreDir, datastoreGuid } = this.#chain;
    const name = `verify-legacy-${datastoreGuid}-${sequence}`;
    const { hash: snapshotHash, blockCount } = await this.#hashSnapshot(name, csvPath);
    const verifiedDiffHashes = [await hashDiff(datastoreDir, sequence)];
    return { verdict: "legacy-consistency", snapshotHash, blockCount, verifiedDiffHashes, match: true };
  }

  /** Once it has failed halfway, there is no way to earlier states either. */
  async #goBack(sequence: number, events: readonly number[]): Promise<RebuiltState> {
    if (this.#failure) throw this.#failure;
    try {
      this.#state ??= await this.#rebuildNewest();
      // Events above the position are undone already. One that got by on its earlier proof left
      // the position alone, so its way is made up for here: from 9, with 7 proven like that, going
      // to 5 undoes 9, 8, 7 and 6.
      for (const event of events) if (event <= this.#position) await this.#undo(event, this.#state);
      this.#position = sequence;
      return this.#state;
    } catch (error) {
      // Deltas may have been applied in part, so the database no longer stands for any event.
      this.#failure = error;
      throw error;
    }
  }

  async #rebuildNewest(): Promise<RebuiltState> {
    const { datastoreDir, datastoreGuid, pageSize = RECOMMENDED_BATCH_SIZE, signal, vaultDb } = this.#chain;
    const tempDb = await reconstructBlockState({ ...this.#chain, targetSequence: this.#tip });
    try {
      const digests = await BlockDigests.create(tempDb, pageSize, signal);
      // An import that has ended meanwhile has left a newer snapshot to begin with.
      const isNewest = (findReconstructableTip(vaultDb, datastoreGuid) ?? this.#tip) === this.#tip;
      const isLoaded = isNewest && (await hasWholeSnapshot(datastoreDir, this.#tip));
      const loadedFrom = isLoaded ? this.#snapshotPath(this.#tip) : undefined;
      return { tempDb, digests, drift: await SnapshotDrift.create(tempDb, loadedFrom, signal) };
    } catch (error) {
      // `close` doesn't know of this database before it is returned.
      await this.#discard(tempDb);
      throw error;
    }
  }

  async #undo(event: number, { tempDb, digests, drift }: RebuiltState): Promise<void> {
    const { pageSize = RECOMMENDED_BATCH_SIZE } = this.#chain;
    await applyBackwardDelta(tempDb, event, {
      ...this.#chain,
      pageSize,
      diffs: this.#diffs,
      // Passes on only the blocks that a batch touched, so that digests needn't be taken of the
      // whole state again. The digests come first, as the drift follows what they return.
      onChange: (undone) => drift.follow(digests.refresh(undone.map(({ sourceUid = "" }) => sourceUid))),
    });
  }

  /** The oldest comes first. */
  async #hashDiffs(events: readonly number[]): Promise<DiffHash[]> {
    const hashes: DiffHash[] = [];
    for (const event of events) {
      const hash = this.#diffHashes.get(event) ?? (await hashDiff(this.#chain.datastoreDir, event));
      this.#diffHashes.set(event, hash);
      hashes.push(hash);
    }
    // The events came latest first. Turned round, the last hash belongs to the newest event, which
    // `#extendProof` takes for its base.
    return hashes.reverse();
  }

  #snapshotPath(sequence: number): string {
    return join(eventPackageDir(this.#chain.datastoreDir, sequence), BLOCKS_CSV_FILENAME);
  }

  async #hashSnapshot(name: string, csvPath: string): Promise<StateHash> {
    const { pageSize, signal, tempDbManager } = this.#chain;
    const tempDb = await tempDbManager.create(name);
    try {
      await loadSnapshotCsv(tempDb, csvPath, signal);
      return await hashTempDbState(tempDb, pageSize);
    } finally {
      await this.#discard(tempDb);
    }
  }

  async #discard({ importId }: TempDatabase): Promise<void> {
    // A database that can't be closed must not hide the result, or the error that led here.
    await this.#chain.tempDbManager.close(importId, true).catch(() => {});
  }
}
