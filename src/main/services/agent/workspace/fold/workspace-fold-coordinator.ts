import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { withinTime } from "../../../../core/workers/within-time.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { AgentWorkspace } from "../agent-workspace.ts";
import type { OfProjectWorkspace } from "../project-workspace-scope.ts";
import type { WorkspaceRegionTarget } from "./workspace-region-target.ts";

export type FoldedWorkspace = Pick<AgentWorkspace, "vaultId" | "rootPath" | "createdAt" | "manifestHash">;

/** Has the blocks of a region made equal to what lies in a folder. */
export interface ReconcileRequest {
  readonly vaultId: string;
  readonly datasourceName: "filesystem";
  /** The datastore's GUID. */
  readonly datastoreId: string;
  readonly source: { readonly type: "directory"; readonly path: string };
  readonly regionScope: { readonly rootId: number };
}

export interface WorkspaceFoldDeps {
  loadWorkspace(workspaceId: string): Promise<FoldedWorkspace | null>;
  seatAndResolveRegion(request: {
    readonly vaultId: string;
    readonly projectId: string;
    readonly createdAt: number;
  }): Promise<WorkspaceRegionTarget | null>;
  /** False where nobody could do it. */
  submitReconcile(request: ReconcileRequest): Promise<boolean>;
  /** What was not carried over is known by this at the next start. */
  noteFolded(workspaceId: string, manifestHash: string): Promise<void>;
}

const DEFAULT_DEBOUNCE_MS = 2000;
const PATIENCE_MS = 30_000;

const logger = OTelLoggerFactory.getLogger("kestrune.agent.workspace.fold");

/** Carries what agents write into their vaults, once they have paused. */
export class WorkspaceFoldCoordinator {
  readonly #deps: WorkspaceFoldDeps;
  readonly #debounceMs: number;
  readonly #timers = new Map<string, NodeJS.Timeout>();
  /** The workspace that changed last, by project. */
  readonly #pendingWorkspaceId = new Map<string, string>();
  readonly #inFlight = new Map<string, Promise<unknown>>();
  #disposed = false;

  constructor(deps: WorkspaceFoldDeps, debounceMs = DEFAULT_DEBOUNCE_MS) {
    this.#deps = deps;
    this.#debounceMs = debounceMs;
  }

  /** Something was written. Never fails. */
  signal(vaultId: string, projectId: string, workspaceId: string): void {
    if (this.#disposed) return;
    this.#pendingWorkspaceId.set(foldKey(vaultId, projectId), workspaceId);
    this.armTimer(vaultId, projectId);
  }

  armTimer(vaultId: string, projectId: string): void {
    const key = foldKey(vaultId, projectId);
    clearTimeout(this.#timers.get(key));
    const timer = setTimeout(() => {
      this.#timers.delete(key);
      if (!this.#disposed) void this.flush(vaultId, projectId);
    }, this.#debounceMs);
    this.#timers.set(key, timer);
  }

  /** Never fails: the files are there, and the next one that is written, or the next start, has them all carried over. */
  async flush(vaultId: string, projectId: string, explicitWorkspaceId?: string): Promise<void> {
    if (this.#disposed) return;
    const key = foldKey(vaultId, projectId);
    const details = { vaultId, projectId };
    const workspaceId = explicitWorkspaceId ?? this.#pendingWorkspaceId.get(key);
    if (workspaceId === undefined) {
      logger.debug("workspace-fold.no_pending_workspace", details);
      return;
    }
    if (this.#inFlight.has(key)) {
      this.#pendingWorkspaceId.set(key, workspaceId);
      this.armTimer(vaultId, projectId);
      logger.debug("workspace-fold.coalesced_inflight", details);
      return;
    }
    this.#pendingWorkspaceId.delete(key);
    try {
      await this.#foldAlone(key, details, workspaceId);
    } catch (error) {
      logger.warn("workspace-fold.flush_failed", { ...details, error: messageOf(error) });
    }
  }

  /** Carries over what still waits for a pause, unless the vault is busy for long. Never fails. */
  async settle(vaultId: string, projectId: string): Promise<void> {
    const key = foldKey(vaultId, projectId);
    const carryOver = async () => {
      await this.#inFlight.get(key);
      if (this.#pendingWorkspaceId.has(key)) await this.flush(vaultId, projectId);
    };
    await inTime(carryOver()).catch((error) => {
      logger.info("workspace-fold.unsettled", { vaultId, projectId, error: messageOf(error) });
    });
  }

  /** Carries over all that lies in the folder, as long as that is needed. Fails where it isn't possible soon. */
  async carryOver(
    project: OfProjectWorkspace,
    workspaceId: string,
    isNeeded: () => Promise<boolean>,
  ): Promise<void> {
    const key = foldKey(project.vaultId, project.projectId);
    const carryOver = async () => {
      while (await isNeeded()) {
        const running = this.#inFlight.get(key);
        if (running) await running;
        else if (!(await this.#foldAlone(key, project, workspaceId)) || (await isNeeded()))
          throw new Error("The files of the project could not be carried into its vault");
      }
    };
    await inTime(carryOver());
  }

  /** What was not carried over yet waits for the next start. */
  dispose(): void {
    this.#disposed = true;
    for (const timer of this.#timers.values()) clearTimeout(timer);
    this.#timers.clear();
    this.#pendingWorkspaceId.clear();
    this.#inFlight.clear();
  }

  async #foldAlone(key: string, project: OfProjectWorkspace, workspaceId: string): Promise<boolean> {
    const fold = this.#fold(project, workspaceId);
    this.#inFlight.set(
      key,
      fold.catch(() => {}),
    );
    try {
      return await fold;
    } finally {
      this.#inFlight.delete(key);
    }
  }

  /** Whether it could be done. */
  async #fold(project: OfProjectWorkspace, workspaceId: string): Promise<boolean> {
    const workspace = await this.#deps.loadWorkspace(workspaceId);
    if (!workspace) {
      logger.debug("workspace-fold.no_workspace", { ...project });
      return false;
    }
    const { vaultId, rootPath, createdAt, manifestHash } = workspace;
    // Databases close soon after.
    if (this.#disposed) return false;
    const region = await this.#deps.seatAndResolveRegion({
      vaultId,
      projectId: project.projectId,
      createdAt,
    });
    if (!region) {
      logger.warn("workspace-fold.region_unresolved", { ...project });
      return false;
    }
    if (this.#disposed) return false;
    const isDone = await this.#deps.submitReconcile({
      vaultId,
      datasourceName: "filesystem",
      datastoreId: region.datastoreGuid,
      source: { type: "directory", path: rootPath },
      regionScope: { rootId: region.rootId },
    });
    if (isDone && !this.#disposed) await this.#deps.noteFolded(workspaceId, manifestHash);
    return isDone;
  }
}

/** A large import can keep the vault busy for hours. What was begun goes on. */
const inTime = <Result>(work: Promise<Result>) =>
  withinTime(PATIENCE_MS, "The vault is busy with something else", work);

const foldKey = (vaultId: string, projectId: string) => JSON.stringify([vaultId, projectId]);
