import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { ContextPackageEvents } from "../../../../shared/channels/context-packages.ts";
import { ContextPackageManifestSchema } from "../../../../shared/context-packages/package-manifest.ts";
import type {
  CancelContextPackageRequest,
  GenerateContextPackageRequest,
  ListContextPackagesRequest,
  OfContextPackage,
  PreviewContextPackageRequest,
  ReadContextPackageArtifactRequest,
} from "../../../../shared/context-packages/package-requests.ts";
import type {
  CanceledContextPackage,
  ContextPackageListing,
  ContextPackageRefusal,
  FoundContextPackage,
  PreviewedContextPackage,
  QueuedContextPackage,
  ReadContextPackageArtifact,
  ReadContextPackageManifest,
} from "../../../../shared/context-packages/package-results.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import { DatabaseAPI } from "../../database/database-api.ts";
import type { DatabaseInfrastructure } from "../../database/database-infrastructure.ts";
import { messageOf } from "../../libs/message-of.ts";
import { pathExists } from "../../libs/path-exists.ts";
import { sanitizeErrorText } from "../../libs/sanitize-error-text.ts";
import type { ActionInvocationContext } from "../action-registry/action-definition.ts";
import { SourceResolver } from "../source-selection/source-resolver.ts";
import type { VaultQueryThreads } from "../vault-query/vault-query-threads.ts";
import { type ReadingScope, readingScopeOf } from "../vault-query/visible-datastores.ts";
import { maxCharsPerSource } from "./chunks/max-chars-per-source.ts";
import { ArtifactStore } from "./files/artifact-store.ts";
import { listLeftOutSources } from "./list-left-out-sources.ts";
import { checkManifestReadable, mayReadSources, NOT_FINALIZED } from "./reading/check-manifest-readable.ts";
import { JobStore } from "./records/job-store.ts";
import { ContextPackageRunner } from "./runner/context-package-runner.ts";

export interface ContextPackageServiceParts {
  readonly dbInfra: DatabaseInfrastructure;
  readonly threads: Pick<VaultQueryThreads, "read">;
  readonly resolveVaultDataPath: (vaultId: string) => Promise<string>;
  readonly publishEvent: (eventType: string, payload: object) => void;
  readonly logger: Pick<NamedLogger, "warn">;
}

const UNAVAILABLE = refuse(
  "context-package-unavailable",
  "The folder of this vault can't be found. It may be on a drive that isn't connected.",
);
const NOT_FOUND = refuse("package-not-found", "Context package was not found.");
const ABANDONED = "The application ended before the package was done.";

/** Turns picked sources into packages of cited text, in the background, and lets those read them who may. */
export class ContextPackageService {
  readonly #parts: ContextPackageServiceParts;
  /** The jobs of this process. Any other job that isn't done never will be. */
  readonly #jobIds = new Set<string>();

  constructor(parts: ContextPackageServiceParts) {
    this.#parts = parts;
  }

  /** Tells what a package would hold. Nothing is stored. */
  async preview(
    request: PreviewContextPackageRequest,
    invocation: ActionInvocationContext,
  ): Promise<PreviewedContextPackage> {
    const { vaultId, selectors, profile, budget } = request;
    const texts = { maxSources: budget.maxSources, maxCharsPerSource: maxCharsPerSource(budget) };
    const resolver = this.#createSourceResolver(request, invocation);
    const found = await resolver.resolve({ vaultId, selectors, texts });
    const { sourceAccounting, projectionSources: sources } = found;
    const omittedCount = sourceAccounting.included - sources.length;
    const chunking = { profile, budget, sources, omittedCount };
    const plan = await this.#parts.threads.read(invocation.ctx, vaultId, "packageChunks", chunking);
    const { tokenEstimate, byteEstimate, chunks, warnings } = plan;
    return {
      success: true,
      preview: {
        ...{ previewId: `ctxprev_${randomUUID()}`, vaultId, selectors, profile, sourceAccounting },
        estimates: { tokenEstimate, byteEstimate, chunkCount: chunks.length },
        leftOut: listLeftOutSources(found),
        warnings: [...found.warnings, ...warnings],
        generatedAt: new Date().toISOString(),
      },
    };
  }

  /** Answers as soon as the work is under way. */
  async generate(
    request: GenerateContextPackageRequest,
    invocation: ActionInvocationContext,
  ): Promise<QueuedContextPackage> {
    const { vaultId, selectors, deliveries } = request;
    const { executionId: invocationId, ctx, logger } = invocation;
    const artifactStore = await this.#findArtifactStore(vaultId);
    if (!artifactStore) return UNAVAILABLE;
    const jobId = `ctxjob_${randomUUID()}`;
    const { actorId } = ctx;
    this.#jobIds.add(jobId);
    const runner = this.#createRunner(request, invocation, artifactStore);
    const job = { jobId, selectors, deliveries, invocationId, actorId };
    await this.#createJobStore(ctx).createQueuedJob(vaultId, job);
    const accepted = { vaultId, jobId, actorId, timestamp: Date.now() };
    this.#parts.publishEvent(ContextPackageEvents.JOB_ACCEPTED, accepted);
    void runner.run({ ...request, jobId }).catch((error) => {
      logger.error("Context package runner failed", { error, jobId, vaultId });
    });
    return { success: true, jobId, status: "queued" };
  }

  async get(
    { vaultId, jobId, packageId }: OfContextPackage,
    { ctx }: ActionInvocationContext,
  ): Promise<FoundContextPackage> {
    const jobStore = this.#createJobStore(ctx);
    const wantedId = jobId ?? jobStore.findPackage(vaultId, { packageId })?.jobId;
    const found = wantedId && jobStore.getByJobId(vaultId, wantedId);
    return found ? { success: true, package: found } : NOT_FOUND;
  }

  async list(
    { vaultId, ...request }: ListContextPackagesRequest,
    { ctx }: ActionInvocationContext,
  ): Promise<ContextPackageListing> {
    const packages = this.#createJobStore(ctx).list(vaultId, request);
    return { success: true, packages, nextCursor: null };
  }

  async cancel(
    { vaultId, jobId }: CancelContextPackageRequest,
    { ctx }: ActionInvocationContext,
  ): Promise<CanceledContextPackage> {
    const isCanceled = await this.#createJobStore(ctx).markCanceled(vaultId, jobId);
    return isCanceled
      ? { success: true, jobId, status: "canceled" }
      : refuse("job-not-running", "Context package job is not running.");
  }

  /** A package with sources that the caller may not read isn't there for the caller. */
  async readManifest(
    { vaultId, ...ids }: OfContextPackage,
    invocation: ActionInvocationContext,
  ): Promise<ReadContextPackageManifest> {
    const { ctx, surface } = invocation;
    const found = this.#createJobStore(ctx).findPackage(vaultId, ids);
    if (!found) return NOT_FOUND;
    const { packageId, manifestArtifactRef, status } = found;
    if (status !== "succeeded") return refuse("package-not-readable", NOT_FINALIZED);
    if (!manifestArtifactRef) return NOT_FOUND;
    try {
      const artifactStore = await this.#findArtifactStore(vaultId);
      if (!artifactStore) return UNAVAILABLE;
      const text = await artifactStore.readFinalArtifact(packageId, manifestArtifactRef);
      const manifest = ContextPackageManifestSchema.parse(JSON.parse(text));
      const vault = new DatabaseAPI(ctx, this.#parts.dbInfra).vault(vaultId);
      if (!mayReadSources(vault, readingScopeOf(invocation, vaultId), manifest)) return NOT_FOUND;
      const obstacle = checkManifestReadable({ manifest, packageId, vaultId, surface });
      return obstacle ? refuse("package-not-readable", obstacle) : { success: true, manifest };
    } catch (error) {
      return refuse("package-not-readable", sanitizeErrorText(messageOf(error)));
    }
  }

  async readArtifact(
    { vaultId, packageId, artifactRef: wantedRef, chunkId }: ReadContextPackageArtifactRequest,
    invocation: ActionInvocationContext,
  ): Promise<ReadContextPackageArtifact> {
    const read = await this.readManifest({ vaultId, packageId }, invocation);
    if (!read.success) return read;
    const { chunks } = read.manifest;
    const chunk =
      chunks.find(({ artifactRef }) => artifactRef === wantedRef) ??
      chunks.find((candidate) => candidate.chunkId === chunkId);
    if (!chunk) {
      const message = "Context package artifact was not found in the finalized manifest.";
      return refuse("artifact-not-found", message);
    }
    const { artifactRef } = chunk;
    try {
      const artifactStore = await this.#findArtifactStore(vaultId);
      if (!artifactStore) return UNAVAILABLE;
      const content = await artifactStore.readFinalArtifact(packageId, artifactRef);
      const byteLength = Buffer.byteLength(content);
      return { success: true, packageId, artifactRef, mimeType: "text/markdown", content, byteLength };
    } catch (error) {
      return refuse("artifact-not-found", sanitizeErrorText(messageOf(error)));
    }
  }

  /** Ends what an earlier process has left undone. */
  async failAbandonedJobs(vaultId: string, ctx: ExecutionContext): Promise<void> {
    const jobStore = this.#createJobStore(ctx);
    const packageIds = await jobStore.failAbandonedJobs(vaultId, [...this.#jobIds], ABANDONED);
    if (packageIds.length === 0) return;
    const artifactStore = await this.#findArtifactStore(vaultId);
    for (const packageId of packageIds) await artifactStore?.discardPackage(packageId);
  }

  #createRunner(
    request: GenerateContextPackageRequest,
    invocation: ActionInvocationContext,
    artifactStore: ArtifactStore,
  ): ContextPackageRunner {
    const { threads, publishEvent, logger } = this.#parts;
    const resolver = this.#createSourceResolver(request, invocation);
    return new ContextPackageRunner({
      ...{ artifactStore, jobStore: this.#createJobStore(invocation.ctx) },
      resolveSources: (selection) => resolver.resolve(selection),
      chunkSources: (chunking) => threads.read(invocation.ctx, request.vaultId, "packageChunks", chunking),
      ...{ publishEvent, logger },
    });
  }

  #createSourceResolver(
    { vaultId, deliveries }: PreviewContextPackageRequest,
    invocation: ActionInvocationContext,
  ): SourceResolver {
    const { dbInfra, threads } = this.#parts;
    const scope = readingScopeOf(invocation, vaultId);
    // What AI programs outside will read has to keep to what they may read, whoever makes the package.
    const isForAi = scope.isForAi || deliveries.some(({ mode }) => mode === "mcp-resource");
    const reader: ReadingScope = { ...scope, isForAi };
    return new SourceResolver({ threads, reader, dbApi: new DatabaseAPI(invocation.ctx, dbInfra) });
  }

  #createJobStore(ctx: ExecutionContext): JobStore {
    return new JobStore(new DatabaseAPI(ctx, this.#parts.dbInfra));
  }

  /** None where the vault's folder isn't there: it must not be made anew in place of a drive. */
  async #findArtifactStore(vaultId: string): Promise<ArtifactStore | undefined> {
    const dataPath = await this.#parts.resolveVaultDataPath(vaultId);
    if (!(await pathExists(dataPath))) return undefined;
    return new ArtifactStore({ rootDir: join(dataPath, ".kestrune", "context-packages") });
  }
}

function refuse(error: ContextPackageRefusal["error"], message: string): ContextPackageRefusal {
  return { success: false, error, message };
}
