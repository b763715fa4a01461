/*
 * Converts the limit stored with a conversation into one of three kinds of scope, and a scope into
 * request parameters or a label. Stored ids are strings and become numbers here, since the name
 * lookups compare them with numeric ids. A missing limit means everything, and everything is sent
 * as no parameters at all.
 */
import type { AgentThreadSummary } from "../../../../../shared/agent/agent-threads.ts";
import type { StreamChatRequest } from "../../../../../shared/agent/stream-chat.ts";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import type { ProjectResponse } from "../../../../../shared/projects/project-record.ts";
import { countOf } from "../../formats/numbers.ts";

/** What a conversation may read. */
export type Scope =
  | { readonly kind: "everything" }
  | { readonly kind: "sources"; readonly ids: readonly number[] }
  | { readonly kind: "project"; readonly id: number };

export const EVERYTHING: Scope = { kind: "everything" };

interface ScopeLock {
  readonly datastoreIds?: readonly string[] | null;
  readonly projectId?: string | null;
}

/** The most that a conversation may read: it can become less. */
export function scopeOf(thread: Pick<AgentThreadSummary, "metadata"> | undefined): Scope {
  const { datastoreIds, projectId } = (thread?.metadata.scopeLock ?? {}) as ScopeLock;
  // A project wins when the lock holds both a project and datastores.
  if (projectId) return { kind: "project", id: Number(projectId) };
  // An empty list is truthy, so it stays a scope of no sources and doesn't widen to everything.
  return datastoreIds ? { kind: "sources", ids: datastoreIds.map(Number) } : EVERYTHING;
}

export function toScopeParams(scope: Scope): StreamChatRequest["scopeParams"] {
  if (scope.kind === "everything") return undefined;
  return scope.kind === "project" ? { projectId: scope.id } : { datastoreIds: [...scope.ids] };
}

interface Places {
  readonly sources: readonly Pick<UiDatastore, "_id" | "name">[];
  readonly projects: readonly Pick<ProjectResponse, "_id" | "name">[];
}

/** "Everything in this vault", "Letters", "2 sources", "Project Garden". */
export function nameScope(scope: Scope, { sources, projects }: Places): string {
  if (scope.kind === "everything") return "Everything in this vault";
  if (scope.kind === "project") {
    const project = projects.find(({ _id }) => _id === scope.id);
    return project ? `Project ${project.name}` : "A project";
  }
  const [only, ...others] = scope.ids;
  // With ids [4] this looks for source 4. With [4, 9], or when 4 isn't among the sources, the
  // label falls back to the count of ids.
  const source = others.length === 0 && sources.find(({ _id }) => _id === only);
  return source ? source.name : countOf(scope.ids.length, "source");
}
