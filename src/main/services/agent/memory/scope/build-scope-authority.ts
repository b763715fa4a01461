/*
 * Describes a scope by which dimensions it limits and by digests of its ids. Requested, effective
 * and locked params each pass through summarizeScopeDimensions, and the first two are then
 * compared to tell whether the scope was selected, narrowed or denied. Lists of dimensions go
 * through inOrder, which gives them one fixed order. That matters because computeScopeLockHash
 * digests the whole result: a field added or renamed here changes the hash of each scope.
 */
import type { DatastoreScope } from "../../../../database/context/datastore-scope.ts";
import { digestOf } from "../digest.ts";
import { normalizeScopeIdList, type ScopeParams } from "./scope-params.ts";
import { copyLockToScopeParams, type ThreadScopeLock } from "./thread-scope-lock.ts";

/**
 * The order here is the order in every list that inOrder returns.
 */
const DIMENSIONS = ["vault", "thread", "project", "datastore", "datasource", "tag", "timeRange"] as const;
export type AuthorityDimension = (typeof DIMENSIONS)[number];

/**
 * Maps a dimension to the name of its ids in ScopeDimensions. The vault, the thread and the time
 * range are missing because no list of ids is hashed for them.
 */
const LISTS = {
  project: "project",
  datastore: "datastores",
  datasource: "datasources",
  tag: "tags",
} as const;

/** Equal lists have equal hashes. */
interface RedactedIds {
  /**
   * False for an empty list as for a missing one; the hash is then null.
   */
  readonly present: boolean;
  readonly hash: string | null;
}

export interface ScopeDimensions extends Readonly<Record<(typeof LISTS)[keyof typeof LISTS], RedactedIds>> {
  readonly boundaryDimensions: readonly AuthorityDimension[];
  readonly timeRange: { readonly present: boolean };
}

export interface ScopeAuthorityRequest {
  readonly requestedScopeParams?: ScopeParams;
  readonly effectiveScopeParams?: ScopeParams;
  /** What the conversation was narrowed to before. */
  readonly lockedScope?: ThreadScopeLock | null;
  /**
   * One entry is enough to make the decision "denied".
   */
  readonly deniedDimensions?: readonly AuthorityDimension[];
  readonly datastoreScope?: DatastoreScope;
}

export type ScopeAuthority = ReturnType<typeof buildScopeAuthority>;

/** An account of what may be read, and how that came about, from which no id can be told. */
export function buildScopeAuthority(request: ScopeAuthorityRequest) {
  const { lockedScope, datastoreScope, deniedDimensions = [] } = request;
  const requested = summarizeScopeDimensions(request.requestedScopeParams);
  const effective = summarizeScopeDimensions(request.effectiveScopeParams);
  const denied = inOrder(deniedDimensions);
  // A denial takes precedence, and no narrowed dimensions are reported beside it.
  const narrowed = denied.length > 0 ? [] : findNarrowed(requested, effective);
  const status = denied.length > 0 ? "denied" : narrowed.length > 0 ? "narrowed" : "selected";
  // The source named by the datastore scope comes first, then a lock on the thread, and "vault"
  // where neither is given.
  return {
    authoritySource: datastoreScope?.source ?? (lockedScope ? "thread-lock" : "vault"),
    boundaryDimensions: effective.boundaryDimensions,
    requested,
    effective,
    locked: lockedScope ? summarizeScopeDimensions(copyLockToScopeParams(lockedScope)) : null,
    decision: { status, narrowedDimensions: narrowed, deniedDimensions: denied },
    redaction: {
      rawScopeIds: "omitted",
      projectId: "hashed",
      datastoreIds: "hashed",
      datasourceIds: "hashed",
      tagIds: "hashed",
    },
  } as const;
}

export function summarizeScopeDimensions(params: ScopeParams = {}): ScopeDimensions {
  const { projectId, datastoreIds, datasourceIds, tagIds, timeRange } = params;
  // A single project id is wrapped in a list, so that it is normalized and hashed like the others.
  const ids = {
    project: redact(projectId === undefined ? [] : [projectId]),
    datastores: redact(datastoreIds),
    datasources: redact(datasourceIds),
    tags: redact(tagIds),
  };
  // The vault and the thread are boundaries even with empty params. With project "7" and
  // datastores "1" and "2", the result is vault, thread, project, datastore.
  const constrained = listDimensions().filter((dimension) => ids[LISTS[dimension]].present);
  return {
    boundaryDimensions: inOrder([
      "vault",
      "thread",
      ...constrained,
      ...(timeRange ? ["timeRange" as const] : []),
    ]),
    ...ids,
    timeRange: { present: timeRange !== undefined },
  };
}

/**
 * Any difference counts. Where nothing was requested but project "7" is effective, null is
 * compared with a hash and "project" is reported.
 */
function findNarrowed(requested: ScopeDimensions, effective: ScopeDimensions): AuthorityDimension[] {
  const changed = listDimensions().filter(
    (dimension) => requested[LISTS[dimension]].hash !== effective[LISTS[dimension]].hash,
  );
  // Summaries hold only whether there is a time range, so its ends play no part.
  const isTimeChanged = requested.timeRange.present !== effective.timeRange.present;
  return inOrder([...changed, ...(isTimeChanged ? ["timeRange" as const] : [])]);
}

function redact(ids: unknown): RedactedIds {
  // Hashing the normalized list makes the digest independent of differences that normalizing
  // removes.
  const normalized = normalizeScopeIdList(ids);
  const present = normalized.length > 0;
  return { present, hash: present ? digestOf(JSON.stringify(normalized)) : null };
}

const listDimensions = () => Object.keys(LISTS) as (keyof typeof LISTS)[];

/**
 * Filtering the fixed list also drops duplicates: tag, vault, tag becomes vault, tag.
 */
export const inOrder = (dimensions: readonly AuthorityDimension[]): AuthorityDimension[] =>
  DIMENSIONS.filter((dimension) => dimensions.includes(dimension));
