import type { ProjectCoverage } from "./resolve-project-coverage.ts";
import { intersectIdLists, normalizeScopeIdList, type ScopeParams } from "./scope-params.ts";
import type { ThreadScopeLock } from "./thread-scope-lock.ts";

/** What the person lets conversations of a project read besides. */
export interface WiderScope {
  readonly datastoreIds: readonly (string | number)[];
  /** Whatever these rules take in later belongs to it too. */
  readonly ruleIds: readonly (string | number)[];
}

export function widenLock(
  lock: ThreadScopeLock,
  { datastoreIds, ruleIds }: WiderScope,
  { searchRuleIds }: ProjectCoverage,
): ThreadScopeLock {
  return {
    ...lock,
    datastoreIds: lock.datastoreIds && normalizeScopeIdList([...lock.datastoreIds, ...datastoreIds]),
    ruleIds: normalizeScopeIdList([...(lock.ruleIds ?? searchRuleIds), ...ruleIds]),
  };
}

/** The lock with what the rules have taken in since that the person lets the conversation follow. */
export function followRules(lock: ThreadScopeLock, { sourceRules }: ProjectCoverage): ThreadScopeLock {
  const { datastoreIds, ruleIds } = lock;
  const followed = sourceRules.filter(({ id }) => ruleIds?.includes(id));
  const covered = followed.flatMap((rule) => rule.datastoreIds);
  if (!datastoreIds || covered.every((id) => datastoreIds.includes(id))) return lock;
  return { ...lock, datastoreIds: normalizeScopeIdList([...datastoreIds, ...covered]) };
}

/** The searches whose finds a conversation may read. It begins with all that its project has. */
export function findFollowedSearches(
  lock: ThreadScopeLock | null,
  { searchRuleIds }: ProjectCoverage,
): readonly string[] {
  return lock?.ruleIds ? intersectIdLists(searchRuleIds, lock.ruleIds) : searchRuleIds;
}

/**
 * The rules that a conversation follows from now on. It begins with all that its project has, and keeps to none once it was
 * asked to read less than they cover.
 */
export function chooseFollowedRules(
  lock: ThreadScopeLock | null,
  params: ScopeParams,
  coverage: ProjectCoverage,
): readonly string[] {
  const asked = normalizeScopeIdList(params.datastoreIds);
  const { openDatastoreIds } = coverage;
  const most = lock?.datastoreIds ? intersectIdLists(openDatastoreIds, lock.datastoreIds) : openDatastoreIds;
  const isLess = !most.every((id) => asked.includes(id)) || isPartOfSources(lock) || isPartOfSources(params);
  if (isLess) return [];
  return lock
    ? (lock.ruleIds ?? coverage.searchRuleIds)
    : [...coverage.sourceRules.map(({ id }) => id), ...coverage.searchRuleIds];
}

/** Whether a scope has limits that the finds of searches don't keep to. */
function isPartOfSources(scope: ScopeParams | ThreadScopeLock | null): boolean {
  const lists = [scope?.datasourceIds, scope?.tagIds].map(normalizeScopeIdList);
  return Boolean(scope?.timeRange) || lists.some((ids) => ids.length > 0);
}
