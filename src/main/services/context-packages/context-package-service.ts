import { randomUUID } from "node:crypto";
import { ContextPackageEvents } from "../../../../shared/channels/context-packages.ts";
import { maxCharsPerSource } from "../../../../shared/context-packages/max-chars-per-source.ts";
import type {
  CancelContextPackageRequest,
  DeleteContextPackageRequest,
  GenerateContextPackageRequest,
  ListContextPackagesRequest,
  OfContextPackage,
  PreviewContextPackageRequest,
  ReadContextPackageArtifactRequest,
} from "../../../../shared/context-packages/package-requests.ts";
import type {
  CanceledContextPackage,
  ContextPackageListing,
  DeletedContextPackage,
  FoundContextPackage,
  LocatedContextPackage,
  PreviewedContextPackage,
  QueuedContextPackage,
  ReadContextPackageArtifact,
  ReadContextPackageManifest,
} from "../../../../shared/context-packages/package-results.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import { DatabaseAPI } from "../../database/database-api.ts";
import type { DatabaseInfrastructure } from "../../database/database-infrastructure.ts";
import { openUserVault, type UserVault, type VaultDoors } from "../../database/vault/open-user-vault.ts";
import { isVaultFolder, requireVaultFolder } from "../../filesystem/guards/require-vault-folder.ts";
import type { ActionInvocationContext } from "../action-registry/action-definition.ts";
import { type ReadingScope, readingScopeOf, readsAll } from "../reading-scope/reading-scope.ts";
import { withoutNamesOfWithheld } from "../source-selection/queries/list-left-out-sources.ts";
import { SourceResolver } from "../source-selection/source-resolver.ts";
import type { VaultQueryThreads } from "../vault-query/vault-query-threads.ts";
import { ArtifactStore } from "./files/artifact-store.ts";
import { packagesFolderOf } from "./files/packages-folder-of.ts";
import { forgetDeletedContent, listDeletedContent, type PackagedContent } from "./records/deleted-content.ts";
import { JobStore } from "./records/job-store.ts";
import { PACKAGE_NOT_FOUND, refusePackage } from "./refuse-package.ts";
import { ContextPackageRunner } from "./runner/context-package-runner.ts";

export interface ContextPackageServiceParts {
  readonly dbInfra: DatabaseInfrastructure;
  readonly threads: Pick<VaultQueryThreads, "read">;
  readonly contextService: NonNullable<VaultDoors["contextService"]>;
  readonly publishEvent: (eventType: string, payload: object) => void;
  readonly logger: Pick<NamedLogger, "warn">;
}

const UNAVAILABLE = refusePackage(
  "context-package-unavailable",
  "The folder of this vault can't be found. It may be on a drive that isn't connected.",
);
const ABANDONED = "The application ended before the package was done.";

/** Turns picked sources into packages of cited text, in the background, and lets those read them who may. */
export class ContextPackageService {
  readonly #parts: ContextPackageServiceParts;
  /** The jobs of this process. Any other job that isn't done never will be. */
  readonly #jobIds = new Set<string>();
  /** What the packages are called that are being made, by job. */
  readonly #unfinished = new Map<string, string | undefined>();
  readonly #ending = new AbortController();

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
        previewId: `ctxprev_${randomUUID()}`,
        vaultId,
        selectors,
        profile,
        sourceAccounting,
        estimates: { tokenEstimate, byteEstimate, chunkCount: chunks.length },
        leftOut: readsAll(readingScopeOf(invocation, vaultId))
          ? [...found.leftOut]
          : withoutNamesOfWithheld(found.leftOut),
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
    // What is new can have the number of what was deleted while the folder was away.
    await this.#catchUpOnDeletions(vaultId);
    const jobId = `ctxjob_${randomUUID()}`;
    const { actorId } = ctx;
    this.#jobIds.add(jobId);
    const runner = this.#createRunner(request, invocation, artifactStore);
    const job = { jobId, selectors, deliveries, invocationId, actorId };
    await this.#createJobStore(ctx).createQueuedJob(vaultId, job);
    const accepted = { vaultId, jobId, actorId, timestamp: Date.now() };
    this.#parts.publishEvent(ContextPackageEvents.JOB_ACCEPTED, accepted);
    this.#unfinished.set(jobId, request.title);
    void runner
      .run({ ...request, jobId })
      .catch((error) => logger.error("Context package runner failed", { error, jobId, vaultId }))
      .finally(() => this.#unfinished.delete(jobId))
      // Something of it may have been deleted since it was read.
      .then(() => this.#catchUpOnDeletions(vaultId));
    return { success: true, jobId, status: "queued" };
  }

  async get(
    { vaultId, jobId, packageId }: OfContextPackage,
    { ctx }: ActionInvocationContext,
  ): Promise<FoundContextPackage> {
    const jobStore = this.#createJobStore(ctx);
    const wantedId = jobId ?? jobStore.findPackage(vaultId, { packageId })?.jobId;
    const found = wantedId && jobStore.getByJobId(vaultId, wantedId);
    return found ? { success: true, package: found } : PACKAGE_NOT_FOUND;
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
    if (isCanceled) this.#unfinished.delete(jobId);
    return isCanceled
      ? { success: true, jobId, status: "canceled" }
      : refusePackage("job-not-running", "Context package job is not running.");
  }

  /** Its files go first: what has a record can be deleted again. */
  async delete(
    { vaultId, jobId }: DeleteContextPackageRequest,
    { ctx }: Pick<ActionInvocationContext, "ctx">,
  ): Promise<DeletedContextPackage> {
    const jobStore = this.#createJobStore(ctx);
    const found = jobStore.getByJobId(vaultId, jobId);
    if (!found) return PACKAGE_NOT_FOUND;
    const artifactStore = await this.#findArtifactStore(vaultId);
    if (!artifactStore) return UNAVAILABLE;
    await jobStore.markCanceled(vaultId, jobId);
    this.#unfinished.delete(jobId);
    if (found.packageId) await artifactStore.discardPackage(found.packageId);
    await jobStore.delete(vaultId, jobId);
    return { success: true, jobId };
  }

  /** The jobs of the packages that hold any of it. None while the vault's folder is away. */
  async findWith(vaultId: string, contents: readonly PackagedContent[]): Promise<readonly string[]> {
    const artifactStore = await this.#findArtifactStore(vaultId);
    if (!artifactStore) return [];
    const { rootDir } = artifactStore;
    const { user } = await this.#openVault(vaultId);
    return this.#parts.threads.read(user, vaultId, "packagesWith", { rootDir, contents });
  }

  /** Deletes the packages that hold what was deleted from the vault. While its folder is away, their records stay. */
  async deleteWithContent(vaultId: string): Promise<void> {
    const vault = await this.#openVault(vaultId);
    const deleted = listDeletedContent(vault.connect());
    if (deleted.size === 0) return;
    // What these will hold nobody knows yet. Each comes back here once it is done.
    const isMakingAny = this.#unfinished.size > 0;
    const jobIds = await this.findWith(vaultId, [...deleted.values()]);
    for (const jobId of jobIds) await this.delete({ vaultId, jobId }, { ctx: vault.user });
    if (jobIds.length > 0) {
      this.#parts.publishEvent(ContextPackageEvents.PACKAGES_DELETED, { vaultId, timestamp: Date.now() });
    }
    if (isMakingAny || !(await this.#findArtifactStore(vaultId))) return;
    await vault.write((rows) => forgetDeletedContent(rows, deleted.keys()));
  }

  async locate(
    { vaultId, ...ids }: OfContextPackage,
    { ctx }: ActionInvocationContext,
  ): Promise<LocatedContextPackage> {
    const found = this.#createJobStore(ctx).findPackage(vaultId, ids);
    if (found?.status !== "succeeded") return PACKAGE_NOT_FOUND;
    const artifactStore = await this.#findArtifactStore(vaultId);
    if (!artifactStore) return UNAVAILABLE;
    return { success: true, path: artifactStore.packageRoot("final", found.packageId) };
  }

  async readManifest(
    { vaultId, ...ids }: OfContextPackage,
    invocation: ActionInvocationContext,
  ): Promise<ReadContextPackageManifest> {
    const reader = await this.#findReader(vaultId, invocation);
    if (!reader) return UNAVAILABLE;
    return this.#parts.threads.read(invocation.ctx, vaultId, "readablePackage", { ...ids, ...reader });
  }

  async readArtifact(
    { vaultId, ...wanted }: ReadContextPackageArtifactRequest,
    invocation: ActionInvocationContext,
  ): Promise<ReadContextPackageArtifact> {
    const reader = await this.#findReader(vaultId, invocation);
    if (!reader) return UNAVAILABLE;
    const { threads } = this.#parts;
    return threads.read(invocation.ctx, vaultId, "readablePackageArtifact", { ...wanted, ...reader });
  }

  /** The titles of the packages that would have to be made again if the application ended now. */
  listUnfinishedTitles(): readonly (string | undefined)[] {
    return [...this.#unfinished.values()];
  }

  /** Ends what an earlier process has left undone, once the vault's folder is there. */
  async failAbandonedJobs(vaultId: string): Promise<void> {
    const artifactStore = await this.#findArtifactStore(vaultId);
    if (!artifactStore) return;
    const { user } = await this.#openVault(vaultId);
    const jobStore = this.#createJobStore(user, { isInBackground: true });
    const packageIds = await jobStore.failAbandonedJobs(vaultId, this.#jobIds, ABANDONED);
    for (const packageId of packageIds) await artifactStore.discardPackage(packageId);
  }

  async #catchUpOnDeletions(vaultId: string): Promise<void> {
    try {
      if (!this.#ending.signal.aborted) await this.deleteWithContent(vaultId);
    } catch (error) {
      this.#parts.logger.warn("Context packages may hold what was deleted", { error, vaultId });
    }
  }

  /** Lets go of the jobs that are under way. */
  shutdown(): void {
    this.#ending.abort();
  }

  #createRunner(
    request: GenerateContextPackageRequest,
    invocation: ActionInvocationContext,
    artifactStore: ArtifactStore,
  ): ContextPackageRunner {
    const { threads, publishEvent, logger } = this.#parts;
    const resolver = this.#createSourceResolver(request, invocation);
    return new ContextPackageRunner({
      artifactStore,
      jobStore: this.#createJobStore(invocation.ctx, { isInBackground: true }),
      resolveSources: (selection) => resolver.resolve(selection),
      read: (name, work) => threads.read(invocation.ctx, request.vaultId, name, work),
      publishEvent,
      logger,
      ending: this.#ending.signal,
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

  async #findReader(vaultId: string, invocation: ActionInvocationContext) {
    const artifactStore = await this.#findArtifactStore(vaultId);
    if (!artifactStore) return undefined;
    const { rootDir } = artifactStore;
    return { rootDir, vaultId, surface: invocation.surface, reader: readingScopeOf(invocation, vaultId) };
  }

  #createJobStore(ctx: ExecutionContext, options?: { readonly isInBackground: boolean }): JobStore {
    return new JobStore(new DatabaseAPI(ctx, this.#parts.dbInfra), options);
  }

  /** None where the vault's folder isn't there: an empty one may be in place of a drive, or of a locked one. */
  async #findArtifactStore(vaultId: string): Promise<ArtifactStore | undefined> {
    const vault = await this.#openVault(vaultId);
    if (!(await isVaultFolder(vault).catch(() => false))) return undefined;
    return new ArtifactStore({
      rootDir: packagesFolderOf(vault),
      requireFolder: () => requireVaultFolder(vault),
    });
  }

  #openVault(vaultId: string): Promise<UserVault> {
    return openUserVault(vaultId, this.#parts);
  }
}
