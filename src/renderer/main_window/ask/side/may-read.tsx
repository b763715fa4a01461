/*
 * Tells which sources the assistant may read in a conversation and lets the user narrow them. The
 * scope in force is read from the thread, while a newly chosen one is kept in the draft of the
 * next message. The text therefore goes on describing the thread's scope after a choice, and a
 * line below says from when the new one counts.
 */
import type { AgentThreadSummary } from "../../../../../shared/agent/agent-threads.ts";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import { useStore } from "../../bridge/store.ts";
import { countOf } from "../../formats/numbers.ts";
import { useReadableDatastores } from "../../queries/datastores.ts";
import { useVault } from "../../queries/vault-context.ts";
import { mayAssistantRead, useClosedToAssistant } from "../../sources/ai-access.ts";
import { changeDraft, draftKey, draftOf } from "../composer/draft.ts";
import { nameScope, type Scope, scopeOf } from "../composer/scope.ts";
import { ScopeChoice } from "../composer/scope-choice.tsx";
import { SideSection } from "./side-section.tsx";

/** What the assistant can see for this conversation, and how it sees less. */
export function MayRead({ thread }: { readonly thread: AgentThreadSummary }) {
  // The draft is read and changed under this same key, which is how a choice made below comes back
  // as chosen.
  const key = draftKey(useVault().id, thread.id);
  const { scope: chosen } = useStore(draftOf(key));
  const { data: sources = [] } = useReadableDatastores();
  const closed = useClosedToAssistant();
  const scope = scopeOf(thread);
  // For a project all sources pass through, but neither the text nor the count makes use of them
  // then.
  const within = scope.kind === "sources" ? sources.filter(({ _id }) => scope.ids.includes(_id)) : sources;
  // Stays without a number until it is known what is closed. That and a count of zero both leave
  // the words about closed sources out.
  const closedCount = closed && within.filter((source) => !mayAssistantRead(source, closed)).length;
  // A single source can't be narrowed any further: with two ids the choice is offered, with one it
  // isn't. Nor is it offered for a project.
  const canNarrow = scope.kind === "everything" || (scope.kind === "sources" && scope.ids.length > 1);
  return (
    <SideSection title="May read">
      <p dir="auto" className="wrap-anywhere">
        {nameWithin(scope, within)}
        {scope.kind !== "project" && Boolean(closedCount) && (
          <span className="text-text-secondary">
            , but {countOf(closedCount!, "source")} closed to the assistant
          </span>
        )}
      </p>
      {canNarrow && (
        <div className="mt-1.5 -ml-2.5 flex">
          <ScopeChoice
            thread={thread}
            chosen={chosen}
            label={chosen ? undefined : "Let it read less"}
            onChange={(next) => changeDraft(key, { scope: next })}
          />
        </div>
      )}
      {chosen && <p className="text-xs text-text-tertiary">From your next message on.</p>}
    </SideSection>
  );
}

/**
 * Two sources called Notes and Mail read "Notes and Mail" in English. When none of the chosen
 * sources is in the list, such as while it loads, nameScope finds the words instead.
 */
function nameWithin(scope: Scope, sources: readonly Pick<UiDatastore, "_id" | "name">[]): string {
  if (scope.kind === "project") return "Only what belongs to its project";
  return scope.kind === "sources" && sources.length > 0
    ? new Intl.ListFormat().format(sources.map(({ name }) => name))
    : nameScope(scope, { sources, projects: [] });
}
