import { randomUUID } from "node:crypto";
import { ContextPackageEvents } from "../../../../../shared/channels/context-packages.ts";
import { maxCharsPerSource } from "../../../../../shared/context-packages/max-chars-per-source.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { EnteredVault } from "../../block-navigation/enter-vault.ts";
import type { ResolvedSourceSet } from "../../source-selection/resolved-source-set.ts";
import type { SelectionRequest } from "../../source-selection/source-resolver.ts";
import type { ChunkPlan } from "../chunks/chunk-projection-sources.ts";
import { type ArtifactStore, MANIFEST, type StagedArtifact } from "../files/artifact-store.ts";
import type { JobStore } from "../records/job-store.ts";
import type { ContextPackageJobRequest } from "./context-package-job-request.ts";

export interface RunnerParts {
  readonly artifactStore: ArtifactStore;
  readonly jobStore: JobStore;
  readonly resolveSources: (request: SelectionRequest) => Promise<ResolvedSourceSet>;
  /** Has a thread do whatever grows with the sources. */
  readonly read: EnteredVault["read"];
  /** Aborts when the application ends. */
  readonly ending: AbortSignal;
  readonly logger: Pick<NamedLogger, "warn">;
  readonly publishEvent: (eventType: string, payload: object) => void;
  readonly createId?: (prefix: string) => string;
  readonly now?: () => number;
}

export type ContextPackageRunResult =
  | { readonly success: true; readonly packageId: string }
  | {
      readonly success: false;
      readonly error: "all-sources-denied" | "canceled" | "generation-failed";
      readonly message: string;
      readonly packageId: string;
    };

/** How far a job has come when a stage begins. */
const STAGE_PERCENT = {
  "source-resolution": 10,
  "package-record": 30,
  projection: 45,
  "artifact-write": 70,
  "manifest-finalization": 90,
} as const;
type Stage = keyof typeof STAGE_PERCENT;

class CanceledError extends Error {
  override readonly message = "Context package job was canceled.";
}

class NoSourcesError extends Error {
  override readonly message = "Context package has no included sources.";
}

/** Makes one package. Whatever ends the work before it is done leaves no files behind. */
export class ContextPackageRunner {
  readonly #parts: RunnerParts;
  readonly #createId: (prefix: string) => string;
  readonly #now: () => number;

  constructor(parts: RunnerParts) {
    this.#parts = parts;
    this.#createId = parts.createId ?? ((prefix) => `${prefix}_${randomUUID()}`);
    this.#now = parts.now ?? Date.now;
  }

  /** Fails only where the failure itself can't be recorded. */
  async run(request: ContextPackageJobRequest): Promise<ContextPackageRunResult> {
    const packageId = this.#createId("ctxpkg");
    try {
      await this.#generate(request, packageId);
      this.#publishFinalized(request, packageId, "succeeded");
      return { success: true, packageId };
    } catch (error) {
      // The next process clears away what this one leaves, and says why.
      if (this.#parts.ending.aborted) return toCanceled(packageId);
      return await this.#giveUp(request, packageId, error);
    }
  }

  async #generate(request: ContextPackageJobRequest, packageId: string): Promise<void> {
    const { vaultId, jobId, selectors, profile, budget, title } = request;
    const { jobStore, artifactStore, resolveSources, read } = this.#parts;
    const createdAt = this.#now();

    this.#stopIfCanceled(request);
    const texts = { maxSources: budget.maxSources, maxCharsPerSource: maxCharsPerSource(budget) };
    const { projectionSources, ...sources } = await this.#doStage(
      request,
      undefined,
      "source-resolution",
      () => resolveSources({ vaultId, selectors, texts }),
    );
    const { sourceAccounting } = sources;
    const textCount = projectionSources.length;

    await this.#doStage(request, packageId, "package-record", async () => {
      const record = { jobId, packageId, profile, selectors, sourceAccounting, title };
      if (!(await jobStore.createPackageForJob(vaultId, record))) throw new CanceledError();
    });
    this.#stopIfCanceled(request);
    if (textCount === 0) throw new NoSourcesError();

    const omittedCount = sourceAccounting.included - textCount;
    const { texts: chunkTexts, ...plan } = await this.#doStage(request, packageId, "projection", () =>
      read("packageChunks", { profile, budget, sources: projectionSources, omittedCount }),
    );
    const chunkArtifacts = await this.#doStage(request, packageId, "artifact-write", () =>
      this.#writeChunks(request, packageId, plan.chunks, chunkTexts),
    );
    this.#stopIfCanceled(request);

    await this.#doStage(request, packageId, "manifest-finalization", async () => {
      const parts = { request, packageId, createdAt, finalizedAt: this.#now(), sources, textCount, plan };
      const manifestArtifact = await artifactStore.writeStagingArtifact({
        packageId,
        artifactRef: MANIFEST,
        mimeType: "application/json",
        content: await read("packageManifest", parts),
      });
      await artifactStore.finalizePackage(packageId);
      const artifacts = [manifestArtifact, ...chunkArtifacts];
      const finished = { jobId, packageId, manifestArtifactRef: MANIFEST, artifacts, chunks: plan.chunks };
      if (!(await jobStore.markSucceeded(vaultId, finished))) throw new CanceledError();
    });
  }

  async #writeChunks(
    request: ContextPackageJobRequest,
    packageId: string,
    chunks: ChunkPlan["chunks"],
    texts: ChunkPlan["texts"],
  ): Promise<StagedArtifact[]> {
    const artifacts: StagedArtifact[] = [];
    for (const [index, { artifactRef }] of chunks.entries()) {
      this.#stopIfCanceled(request);
      const chunk = { packageId, artifactRef, content: texts[index]!, mimeType: "text/markdown" };
      artifacts.push(await this.#parts.artifactStore.writeStagingArtifact(chunk));
    }
    return artifacts;
  }

  async #doStage<Result>(
    request: ContextPackageJobRequest,
    packageId: string | undefined,
    stage: Stage,
    work: () => Promise<Result>,
  ): Promise<Result> {
    const { vaultId, jobId } = request;
    const { jobStore, publishEvent } = this.#parts;
    const event = { vaultId, jobId, ...(packageId && { packageId }), stage };
    await jobStore.updateProgress(vaultId, { jobId, stage, percent: STAGE_PERCENT[stage] });
    publishEvent(ContextPackageEvents.STAGE_STARTED, { ...event, timestamp: this.#now() });
    const result = await work();
    publishEvent(ContextPackageEvents.STAGE_COMPLETED, { ...event, timestamp: this.#now() });
    return result;
  }

  #stopIfCanceled({ vaultId, jobId }: ContextPackageJobRequest): void {
    if (this.#parts.jobStore.isCanceled(vaultId, jobId)) throw new CanceledError();
  }

  async #giveUp(
    request: ContextPackageJobRequest,
    packageId: string,
    error: unknown,
  ): Promise<ContextPackageRunResult> {
    const { vaultId, jobId } = request;
    const { artifactStore, jobStore } = this.#parts;
    const message = messageOf(error);
    if (!(error instanceof CanceledError)) {
      this.#parts.logger.warn("A context package could not be made", { vaultId, jobId, error });
    }
    await artifactStore.discardPackage(packageId).catch((cause: unknown) => {
      const left = "The files of an unfinished context package could not be removed";
      this.#parts.logger.warn(left, { vaultId, packageId, error: cause });
    });
    // Whoever cancels while the work fails gets what they wanted.
    const hasFailed = await jobStore.markFailed(vaultId, jobId, message);
    this.#publishFinalized(request, packageId, hasFailed ? "failed" : "canceled");
    if (!hasFailed) return toCanceled(packageId);
    const code = error instanceof NoSourcesError ? "all-sources-denied" : "generation-failed";
    return { success: false, error: code, message, packageId };
  }

  #publishFinalized(
    { vaultId, jobId }: ContextPackageJobRequest,
    packageId: string,
    status: "succeeded" | "failed" | "canceled",
  ): void {
    const payload = { vaultId, jobId, packageId, status, timestamp: this.#now() };
    this.#parts.publishEvent(ContextPackageEvents.JOB_FINALIZED, payload);
  }
}

function toCanceled(packageId: string): ContextPackageRunResult {
  return { success: false, error: "canceled", message: new CanceledError().message, packageId };
}
