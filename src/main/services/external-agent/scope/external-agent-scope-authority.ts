/*
 * Settles what one run may read and makes the conversation remember it. A request passes through
 * the merging of its datastore fields, a check for limits that can't be kept, the stored lock and
 * the conversation's project, before resolveThreadScopeAuthority combines them and may store a
 * lock through a callback. The result is hashed, and the caller can send that hash back with a
 * later run to be refused if the scope has changed.
 */
import { ChatScopeParamsSchema } from "../../../../../shared/agent/stream-chat.ts";
import { parseProjectAgentId } from "../../../database/context/project-agent-id.ts";
import { lockThreadScope } from "../../agent/memory/scope/lock-thread-scope.ts";
import {
  type ProjectCoverage,
  resolveProjectCoverage,
} from "../../agent/memory/scope/resolve-project-coverage.ts";
import {
  resolveThreadScopeAuthority,
  type ThreadScopeAuthority,
} from "../../agent/memory/scope/resolve-thread-scope-authority.ts";
import { normalizeScopeIdList, type ScopeParams } from "../../agent/memory/scope/scope-params.ts";
import { readScopeLock, type ThreadScopeLock } from "../../agent/memory/scope/thread-scope-lock.ts";
import type { ThreadMetadata } from "../../agent/memory/threads/agent-thread.ts";
import type { MetadataPatch } from "../../agent/memory/threads/thread-manager.ts";
import { computeRunScopeHash } from "./compute-run-scope-hash.ts";

export interface ExternalScopeRequest {
  readonly vaultId: string;
  readonly threadId: string;
  readonly requestedScopeParams?: ScopeParams | undefined;
  /** Older callers name datastores beside the parameters. */
  readonly legacyDatastoreIds?: readonly (string | number)[] | undefined;
  /** Of the scope that the caller expects. */
  readonly providedScopeLockHash?: string | undefined;
}

export interface ResolvedExternalScope extends ThreadScopeAuthority {
  readonly scopeLockHash: string;
}

/**
 * Each function is optional. Without a metadata reader the lock is read from empty metadata,
 * without a binding no project is found, and if either metadata function is absent, storing a lock
 * throws.
 */
export interface ExternalScopeDependencies {
  getThreadMetadata?(threadId: string): Promise<ThreadMetadata | null | undefined>;
  updateThreadMetadata?(threadId: string, patch: MetadataPatch): Promise<void>;
  resolveProjectCoverage?(vaultId: string, projectId: string): Promise<ProjectCoverage>;
  /** Who has begun the conversation. */
  requireThreadAgentBinding?(threadId: string): Promise<{ readonly creatorAgentId: string | null }>;
  resolveAgentProjectId?(agentId: string, vaultId: string): Promise<string | null>;
}

// Whatever else could narrow a run, nobody would keep the program to it.
const UNENFORCED = ["datasourceIds", "tagIds", "timeRange", "structureTypes", "blockSourceUids", "searchIds"];
const UNENFORCED_IN_LOCKS = ["datasourceIds", "tagIds", "timeRange"] as const;

/** Says what a program outside may read for a conversation, and keeps the conversation to it from then on. */
export class ExternalAgentScopeAuthority {
  readonly #deps: ExternalScopeDependencies;

  constructor(deps: ExternalScopeDependencies = {}) {
    this.#deps = deps;
  }

  async resolve(request: ExternalScopeRequest): Promise<ResolvedExternalScope> {
    const { vaultId, threadId, requestedScopeParams, providedScopeLockHash } = request;
    const params = mergeDatastoreIds(request);
    // A limit that can't be kept stops the run; dropping it silently would let the program read
    // more than the caller meant.
    refuseUnenforced(params, UNENFORCED, "External agent scope dimensions");
    const existingLock = await this.loadThreadLock(threadId);
    refuseUnenforced(
      existingLock ?? {},
      UNENFORCED_IN_LOCKS,
      "External agent persisted scope lock dimensions",
    );

    const ownProjectId = await this.#findProjectOf(threadId, vaultId);
    // The conversation's own project comes first, then the requested one, then the locked one.
    // With an agent of project 7, a request for project 8 still resolves to 7.
    const projectId = ownProjectId ?? params.projectId ?? existingLock?.projectId;
    const scope = await resolveThreadScopeAuthority(
      {
        vaultId,
        threadId,
        existingLock,
        requestedScopeParams: params,
        ...(requestedScopeParams && { originalRequestedScopeParams: requestedScopeParams }),
        ...(projectId != null && { resolvedProjectId: String(projectId) }),
      },
      {
        resolveProjectCoverage: this.#deps.resolveProjectCoverage ?? resolveProjectCoverage,
        // The lock handed to the callback is ignored, because #persistLock gives lockThreadScope a
        // reader to fetch the metadata itself.
        persistLock: (id, _lock, ...scope) => this.#persistLock(id, ...scope),
      },
      { createLockIfMissing: true, throwOnEmptyProjectDatastores: true, receiptRequestedScope: "requested" },
    );
    const { scopeParams: effectiveScopeParams, lockedScope } = scope;
    // Must follow the resolution, since the hash covers the effective parameters and the lock that
    // come out of it, not the request.
    const scopeLockHash = computeRunScopeHash({ vaultId, threadId, effectiveScopeParams, lockedScope });
    // A caller that sends no hash skips this comparison.
    if (providedScopeLockHash && providedScopeLockHash !== scopeLockHash) {
      throw new Error("External agent scope-lock hash does not match effective scope");
    }
    return { ...scope, scopeLockHash };
  }

  async loadThreadLock(threadId: string): Promise<ThreadScopeLock | null> {
    const metadata = await this.#deps.getThreadMetadata?.(threadId);
    try {
      // Absent metadata is read as an empty object. Only failures of reading the lock gain the
      // thread's id here; an error from fetching the metadata passes through as it is.
      return readScopeLock(metadata ?? {});
    } catch (cause) {
      throw new Error(`Invalid external agent thread scope lock for ${threadId}`, { cause });
    }
  }

  /** A conversation with the agent of a project sees that project, whatever the caller says. */
  async #findProjectOf(threadId: string, vaultId: string): Promise<string | null> {
    const { creatorAgentId } = (await this.#deps.requireThreadAgentBinding?.(threadId)) ?? {};
    if (!creatorAgentId) return null;
    const projectId = await this.#deps.resolveAgentProjectId?.(creatorAgentId, vaultId);
    // The id has the form of a project agent, yet no project was found for it in this vault.
    // Returning null would let the run go on outside its project, so it is refused.
    if (!projectId && parseProjectAgentId(creatorAgentId)) {
      throw new Error(`Project agent ${creatorAgentId} is not valid for vault ${vaultId}`);
    }
    return projectId ?? null;
  }

  #persistLock(threadId: string, scope: ScopeParams, project?: ProjectCoverage): Promise<ThreadScopeLock> {
    const { getThreadMetadata, updateThreadMetadata } = this.#deps;
    // Refusing here keeps a run from starting with a scope that the next run couldn't be held to.
    if (!getThreadMetadata || !updateThreadMetadata) {
      throw new Error("External agent scope authority cannot persist thread scope lock");
    }
    const get = async (id: string) => {
      const metadata = await getThreadMetadata(id);
      // Passes null or undefined on unchanged, so a missing thread isn't turned into one with
      // empty metadata.
      return metadata && { metadata };
    };
    return lockThreadScope({ get, updateMetadata: updateThreadMetadata }, threadId, scope, project);
  }
}

function mergeDatastoreIds({ requestedScopeParams, legacyDatastoreIds }: ExternalScopeRequest): ScopeParams {
  const params = ChatScopeParamsSchema.parse(requestedScopeParams ?? {}) as ScopeParams;
  const datastoreIds = normalizeScopeIdList(legacyDatastoreIds);
  // Ids may vanish in normalizing: "0" and a blank leave an empty list, and the parameters then
  // stand alone.
  if (datastoreIds.length === 0) return params;
  // Compares normalized lists as text, so order, repeats and number or string don't matter: ["2",
  // 1] and ["1", "2", "1"] both become "1,2".
  const isAlike = String(normalizeScopeIdList(params.datastoreIds)) === String(datastoreIds);
  if (params.datastoreIds && !isAlike) {
    throw new Error("Conflicting external agent datastore scope fields");
  }
  return { ...params, datastoreIds };
}

/**
 * Treats a list as absent when normalizing leaves nothing in it, and other values as absent only
 * when null or undefined. The error names the fields in the order of the dimensions given, not of
 * the scope.
 */
function refuseUnenforced(scope: object, dimensions: readonly string[], subject: string): void {
  const values = new Map<string, unknown>(Object.entries(scope));
  const present = dimensions.filter((dimension) => {
    const value = values.get(dimension);
    return Array.isArray(value) ? normalizeScopeIdList(value).length > 0 : value != null;
  });
  if (present.length > 0) throw new Error(`${subject} are not enforceable yet: ${present.join(", ")}`);
}
