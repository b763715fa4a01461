/*
 * Draws the terms that tell whose a conversation is: project, collection, model, assistant or
 * agent, and the day it began. The thread holds mostly ids, which are looked up in lists that
 * hooks load on their own. A row whose name can't be found is left out, so rows may appear as the
 * lists arrive, while the day is shown from the start.
 */
import type { AgentThreadSummary } from "../../../../../shared/agent/agent-threads.ts";
import { formatDay } from "../../formats/times.ts";
import { nameModel, readOutsideModel } from "../../models/model-id.ts";
import { useModelCatalog } from "../../models/use-model-catalog.ts";
import { useOutsideAssistants } from "../../outside-assistants/use-outside-assistants.ts";
import { useProjects } from "../../projects/use-projects.ts";
import { hrefTo } from "../../routing/route.ts";
import { scopeOf } from "../composer/scope.ts";
import { useCollectionOf } from "../use-collection-of.ts";

/** Whose the conversation is, and who answers in it. */
export function BelongsTo({ thread }: { readonly thread: AgentThreadSummary }) {
  const { data: catalog } = useModelCatalog();
  const { data: assistants = [] } = useOutsideAssistants();
  // A model that isn't from outside gives no instanceId and so finds no assistant, and neither
  // does one whose assistant is gone. The last row but one then falls back to thread.agentName,
  // under the label "Agent".
  const outside = assistants.find(({ id }) => id === readOutsideModel(thread.model)?.instanceId);
  const { data: projects = [] } = useProjects();
  const scope = scopeOf(thread);
  const collection = useCollectionOf(thread);
  // False for a scope of another kind, and undefined while the projects load or when the id isn't
  // among them. Either way the row is left out.
  const project = scope.kind === "project" && projects.find(({ _id }) => _id === scope.id);
  return (
    <dl className="grid grid-cols-[auto_1fr] gap-x-5 gap-y-1.5 pb-4 [&_dd]:min-w-0 [&_dd]:wrap-anywhere [&_dt]:text-text-tertiary">
      {project && (
        <>
          <dt>Project</dt>
          <dd>
            <a
              href={hrefTo(`/projects/${project._id}`)}
              className="rounded text-text-link underline-offset-2 hover:underline"
            >
              {project.name}
            </a>
          </dd>
        </>
      )}
      {collection && (
        <>
          <dt>Collection</dt>
          <dd>
            <a
              href={hrefTo(`/collections/${collection._id}`)}
              className="rounded text-text-link underline-offset-2 hover:underline"
            >
              {collection.name}
            </a>
          </dd>
        </>
      )}
      {thread.model && (
        <>
          <dt>Model</dt>
          <dd>{nameModel(catalog?.models ?? [], thread.model)}</dd>
        </>
      )}
      {(outside || thread.agentName) && (
        <>
          <dt>{outside ? "Assistant" : "Agent"}</dt>
          <dd dir="auto">{outside?.displayName ?? thread.agentName}</dd>
        </>
      )}
      <dt>Begun</dt>
      <dd>{formatDay(thread.created)}</dd>
    </dl>
  );
}
