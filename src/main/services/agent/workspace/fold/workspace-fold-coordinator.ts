import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { AgentWorkspace } from "../agent-workspace.ts";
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

interface FoldedProject extends Readonly<Record<string, string>> {
  readonly vaultId: string;
  readonly projectId: string;
}

const DEFAULT_DEBOUNCE_MS = 2000;

const logger = OTelLoggerFactory.getLogger("kestrune.agent.workspace.fold");

/** Carries what agents write into their vaults, once they have paused. */
export class WorkspaceFoldCoordinator {
  readonly #deps: WorkspaceFoldDeps;
  readonly #debounceMs: number;
  readonly #timers = new Map<string, NodeJS.Timeout>();
  /** The workspace that changed last, by project. */
  readonly #pendingWorkspaceId = new Map<string, string>();
  readonly #inFlight = new Set<string>();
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
    this.#inFlight.add(key);
    try {
      await this.#fold(projectId, workspaceId, details);
    } catch (error) {
      logger.warn("workspace-fold.flush_failed", { ...details, error: messageOf(error) });
    } finally {
      this.#inFlight.delete(key);
    }
  }

  /** What was not carried over yet waits for the next start. */
  dispose(): void {
    this.#disposed = true;
    for (const timer of this.#timers.values()) clearTimeout(timer);
    this.#timers.clear();
    this.#pendingWorkspaceId.clear();
    this.#inFlight.clear();
  }

  async #fold(projectId: string, workspaceId: string, details: FoldedProject): Promise<void> {
    const workspace = await this.#deps.loadWorkspace(workspaceId);
    if (!workspace) {
      logger.debug("workspace-fold.no_workspace", details);
      return;
    }
    const { vaultId, rootPath, createdAt, manifestHash } = workspace;
    // Databases close soon after.
    if (this.#disposed) return;
    const region = await this.#deps.seatAndResolveRegion({ vaultId, projectId, createdAt });
    if (!region) {
      logger.warn("workspace-fold.region_unresolved", details);
      return;
    }
    if (this.#disposed) return;
    const isDone = await this.#deps.submitReconcile({
      vaultId,
      datasourceName: "filesystem",
      datastoreId: region.datastoreGuid,
      source: { type: "directory", path: rootPath },
      regionScope: { rootId: region.rootId },
    });
    if (isDone && !this.#disposed) await this.#deps.noteFolded(workspaceId, manifestHash);
  }
}

const foldKey = (vaultId: string, projectId: string) => JSON.stringify([vaultId, projectId]);
