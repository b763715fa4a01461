/*
 * Works out which datastores a run may read from its request, the conversation's lock and what the
 * project covers now. A project id decides the path: with one, coverage, lock and request are
 * intersected; without one, the lock or the first named datastores set the limit. Both paths hand
 * a candidate to applyThreadScopeLock and build their scope from its answer, after which the
 * authority is built as a record of the decision. The caller supplies the existing lock, so it has
 * to load it before the call.
 */
import type { DatastoreScope } from "../../../../database/context/datastore-scope.ts";
import {
  applyThreadScopeLock,
  type ScopeLockDependencies,
  type ScopeLockOptions,
} from "./apply-thread-scope-lock.ts";
import { buildScopeAuthority, type ScopeAuthority } from "./build-scope-authority.ts";
import { chooseFollowedRules, findFollowedSearches, followRules } from "./follow-project.ts";
import type { ProjectCoverage } from "./resolve-project-coverage.ts";
import { intersectIdLists, normalizeScopeIdList, type ScopeParams } from "./scope-params.ts";
import type { ThreadScopeLock } from "./thread-scope-lock.ts";

export interface ThreadScopeRequest {
  readonly vaultId: string;
  readonly threadId: string;
  readonly requestedScopeParams?: ScopeParams;
  /** As the caller gave them, before anything was added. */
  readonly originalRequestedScopeParams?: ScopeParams;
  /**
   * Null for a conversation that is not locked yet.
   */
  readonly existingLock: ThreadScopeLock | null;
  /** The project that the agent works for. */
  readonly resolvedProjectId?: string;
}

export interface ThreadScopeDependencies extends ScopeLockDependencies {
  /** What the project covers now. */
  resolveProjectCoverage(vaultId: string, projectId: string): Promise<ProjectCoverage>;
}

export interface ThreadScopeOptions extends ScopeLockOptions {
  /**
   * When false, a project that leaves nothing to read gives an empty list, and the run goes on
   * without any datastore.
   */
  readonly throwOnEmptyProjectDatastores: boolean;
  /** Which request the authority tells of. */
  readonly receiptRequestedScope: "requested" | "original";
}

export interface ThreadScopeAuthority extends ResolvedScope {
  /**
   * Left out when the list is empty as well as when there is no restriction. Look at
   * datastoreScope to tell the two apart: it is present with an empty list where nothing may be
   * read.
   */
  readonly datastoreIds?: readonly string[];
  readonly scopeAuthority: ScopeAuthority;
}

interface ResolvedScope {
  /** Undefined where nothing was asked for. */
  readonly scopeParams: ScopeParams | undefined;
  readonly lockedScope: ThreadScopeLock | null;
  /** What the run's context is narrowed to. */
  readonly datastoreScope?: DatastoreScope;
}

/** What a run may read: what it asks for, within its conversation's lock and what its project covers now. */
export async function resolveThreadScopeAuthority(
  request: ThreadScopeRequest,
  deps: ThreadScopeDependencies,
  options: ThreadScopeOptions,
): Promise<ThreadScopeAuthority> {
  const { requestedScopeParams, originalRequestedScopeParams, existingLock } = request;
  const projectId = findProjectId(request);
  const resolved =
    projectId === undefined
      ? await resolveSelection(request, deps, options)
      : await resolveProject(request, projectId, deps, options);
  // The authority below is given the lock as it stood before this request; the lockedScope in the
  // result comes from the path taken above.
  const { datastoreScope, scopeParams } = resolved;
  return {
    ...resolved,
    ...(datastoreScope?.datastoreIds.length && { datastoreIds: datastoreScope.datastoreIds }),
    scopeAuthority: buildScopeAuthority({
      requestedScopeParams:
        options.receiptRequestedScope === "requested" ? requestedScopeParams : originalRequestedScopeParams,
      effectiveScopeParams: scopeParams,
      lockedScope: existingLock,
      datastoreScope,
    }),
  };
}

function findProjectId({ resolvedProjectId, requestedScopeParams, existingLock }: ThreadScopeRequest) {
  // The agent's own project goes before the requested one. The lock's comes last, so a
  // conversation locked to project 7 stays with it when neither of the others names a project.
  const projectId = resolvedProjectId ?? requestedScopeParams?.projectId ?? existingLock?.projectId;
  return projectId ? String(projectId) : undefined;
}

async function resolveProject(
  { vaultId, threadId, requestedScopeParams, existingLock }: ThreadScopeRequest,
  projectId: string,
  deps: ThreadScopeDependencies,
  options: ThreadScopeOptions,
): Promise<ResolvedScope> {
  // Comes before the coverage is resolved, so nothing is looked up or locked for a project that
  // the conversation does not belong to.
  if (existingLock?.projectId && existingLock.projectId !== projectId) {
    throw new Error(
      `Project scope lock mismatch: thread locked to project ${existingLock.projectId}, agent bound to project ${projectId}`,
    );
  }
  const refuseEmpty = (ids: readonly string[], explanation: string) => {
    if (ids.length > 0 || !options.throwOnEmptyProjectDatastores) return;
    throw new Error(`Project scope resolution failed for project ${projectId}: ${explanation}`);
  };
  const project = await deps.resolveProjectCoverage(vaultId, projectId);
  // Tests the open ids, so a project whose datastores are all closed to the AI counts as empty
  // too.
  refuseEmpty(project.openDatastoreIds, "no datastores resolved");
  // Brings the lock up to what its rules cover now. With the stored ids alone, a datastore that
  // came later under a followed rule would be cut off below.
  const present = existingLock && followRules(existingLock, project);
  const limits = [present?.datastoreIds, requestedScopeParams?.datastoreIds].map(normalizeScopeIdList);
  // An empty list means no limit and is left out, as intersecting with it would remove everything.
  // With coverage 2, 3, 4 and a lock of 1, 2, 3, a request without datastores gets 2 and 3.
  const covered = intersectIdLists(project.datastoreIds, ...limits.filter((ids) => ids.length > 0));
  // What is closed to the AI stays in the lock: the user may open it again.
  const selectOpen = (ids: unknown) => intersectIdLists(normalizeScopeIdList(ids), project.openDatastoreIds);
  // Has to come before the lock is applied, so that a refused request does not narrow the
  // conversation.
  refuseEmpty(selectOpen(covered), "live scope has no datastores inside the requested thread authority");

  // The order of the spread matters: the project and the covered ids replace what the request
  // named. Requested ids outside the coverage are thus dropped here, whereas without a project
  // they are passed on and rejected.
  const candidate = { ...requestedScopeParams, projectId, datastoreIds: covered };
  const locked = await applyThreadScopeLock({ threadId, existingLock, candidate, project, options, deps });
  // A lock takes an empty list for no restriction, but a project that covers nothing lets nothing be read.
  const datastoreIds = selectOpen(covered.length > 0 ? locked.scopeParams.datastoreIds : []);
  const scopeParams = { ...locked.scopeParams, datastoreIds };
  // A saved search has to pass both the resulting lock and this request's own limits, so a limit
  // counts even for a run that stores no lock.
  return {
    ...locked,
    scopeParams,
    datastoreScope: {
      source: "project",
      vaultId,
      projectId,
      threadId,
      datastoreIds,
      searchRuleIds: intersectIdLists(
        findFollowedSearches(locked.lockedScope, project),
        chooseFollowedRules(present, candidate, project),
      ),
      lockSource: existingLock ? "thread-lock-and-project-live" : "project-live",
    },
  };
}

/** Without a project, a conversation is locked by the first request that names datastores. */
async function resolveSelection(
  request: ThreadScopeRequest,
  deps: ThreadScopeDependencies,
  options: ThreadScopeOptions,
): Promise<ResolvedScope> {
  const { vaultId, threadId, requestedScopeParams = {}, existingLock } = request;
  const requestedIds = normalizeScopeIdList(requestedScopeParams.datastoreIds);
  if (!existingLock && requestedIds.length === 0) {
    return { scopeParams: request.originalRequestedScopeParams, lockedScope: null };
  }
  // With a lock the ids go on as written. Normalizing [0] would leave an empty list, which
  // ScopeEnforcer takes for no request, and the run would get everything in the lock.
  const candidate = { ...requestedScopeParams, ...(!existingLock && { datastoreIds: requestedIds }) };
  const locked = await applyThreadScopeLock({ threadId, existingLock, candidate, options, deps });
  const { datastoreIds: allowed = [] } = locked.scopeParams;
  // Tested before normalizing: an empty list means that the lock does not restrict datastores,
  // while ["0"] passes here and becomes an empty scope that lets nothing be read.
  if (allowed.length === 0) return locked;
  const datastoreIds = normalizeScopeIdList(allowed);
  const lockSource = existingLock ? "thread-lock" : "request";
  return { ...locked, datastoreScope: { source: "request", vaultId, threadId, datastoreIds, lockSource } };
}
