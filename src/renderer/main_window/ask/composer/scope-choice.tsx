/*
 * Lets a person narrow what the assistant may read: to some sources or, before the conversation
 * begins, to one project. Two scopes run through it: `most`, the limit that comes from the thread,
 * and `scope`, which is the choice for the next message or else that limit. Nothing is stored
 * here. A choice goes up through `onChange` and comes back as `chosen`, and undefined stands for
 * no choice of one's own, which means the whole limit.
 */
import { ChevronDown, Layers } from "lucide-react";
import type { AgentThreadSummary } from "../../../../../shared/agent/agent-threads.ts";
import { Button } from "../../primitives/button.tsx";
import { CheckboxField } from "../../primitives/checkbox.tsx";
import { Popover } from "../../primitives/popover.tsx";
import { useActiveProjects, useProjects } from "../../projects/use-projects.ts";
import { useReadableDatastores } from "../../queries/datastores.ts";
import { mayAssistantRead, useClosedToAssistant } from "../../sources/ai-access.ts";
import { nameScope, type Scope, scopeOf } from "./scope.ts";

interface ScopeChoiceProps {
  readonly thread: AgentThreadSummary | undefined;
  /** What is chosen for the next message. */
  readonly chosen: Scope | undefined;
  /** Stands on the button in place of the scope's name. */
  readonly label?: string | undefined;
  readonly onChange: (scope: Scope | undefined) => void;
}

/** What the assistant may read for a conversation. Once that has begun, it can only become less. */
export function ScopeChoice({ thread, chosen, label, onChange }: ScopeChoiceProps) {
  const { data: sources = [] } = useReadableDatastores();
  // All projects serve to name the scope, and the active ones are offered. A conversation can thus
  // still show the name of a project that is no longer active.
  const { data: allProjects = [] } = useProjects();
  const { data: projects = [] } = useActiveProjects();
  const most = scopeOf(thread);
  // Without a choice, this is the very same object as `most`. `SourceChoices` relies on that to
  // tell the two cases apart.
  const scope = chosen ?? most;
  const closed = useClosedToAssistant();
  // Says so when not one of the sources in the scope may be read. With sources 3 and 5, of which
  // just 3 is closed, it stays false. Nothing is claimed until it is known what is closed.
  const isClosed =
    closed !== undefined &&
    scope.kind === "sources" &&
    !sources.some((source) => scope.ids.includes(source._id) && mayAssistantRead(source, closed));
  const name = `${nameScope(scope, { sources, projects: allProjects })}${isClosed ? ", closed to the assistant" : ""}`;
  // Nothing is left to be taken away.
  const isFixed = most.kind === "project" || (most.kind === "sources" && most.ids.length < 2);
  if (isFixed) {
    return (
      <p title="This is all that the conversation may read." className={FIXED}>
        <Layers aria-hidden className="size-3.5 shrink-0" />
        <span className="truncate">{name}</span>
      </p>
    );
  }
  // The first checkbox gives undefined whichever way it is clicked, so it can't be switched off by
  // itself, just by choosing something narrower. Projects are left out once there is a thread.
  // Unticking the chosen one leads back to the whole limit.
  return (
    <Popover
      label="What may be read"
      align="start"
      side={label ? "bottom" : "top"}
      className="flex w-80 max-w-[calc(100vw-1rem)] flex-col gap-3"
      trigger={
        <Button
          kind="quiet"
          size="small"
          aria-label={label ?? `May read: ${name}`}
          className="max-w-full min-w-0 shrink"
        >
          <Layers aria-hidden className="size-3.5 shrink-0" />
          <span className="truncate">{label ?? name}</span>
          <ChevronDown aria-hidden className="size-3.5 shrink-0 text-text-tertiary" />
        </Button>
      }
    >
      <p className="text-text-secondary">
        {thread
          ? "From your next message on, this conversation reads only what you choose here. It can’t be widened again."
          : "What the assistant may read for this conversation. Later it can become less, never more."}
      </p>
      <CheckboxField
        label={most.kind === "everything" ? "Everything in this vault" : "All that it may read now"}
        checked={scope.kind === most.kind && chosen === undefined}
        onChange={() => onChange(undefined)}
      />
      <SourceChoices most={most} scope={scope} onChange={onChange} />
      {!thread && projects.length > 0 && (
        <fieldset className="flex flex-col gap-2">
          <legend className={LEGEND}>Or one project</legend>
          {projects.map(({ _id, name: label }) => (
            <CheckboxField
              key={_id}
              label={label}
              checked={scope.kind === "project" && scope.id === _id}
              onChange={(isOn) => onChange(isOn ? { kind: "project", id: _id } : undefined)}
            />
          ))}
        </fieldset>
      )}
    </Popover>
  );
}

/**
 * Both constants stand below the component that uses them, which works because they are read at
 * rendering, after the module has loaded.
 */
const FIXED = "flex h-7 max-w-full min-w-0 items-center gap-1.5 px-2.5 text-text-secondary";
const LEGEND = "mb-2 text-xs font-medium text-text-tertiary";

interface SourceChoicesProps {
  readonly most: Scope;
  readonly scope: Scope;
  readonly onChange: (scope: Scope | undefined) => void;
}

/**
 * Offers the sources within the limit as checkboxes. Ticking the first one narrows the scope to
 * it, and further ones widen it again, up to what `most` allows.
 */
function SourceChoices({ most, scope, onChange }: SourceChoicesProps) {
  const { data = [] } = useReadableDatastores();
  const closed = useClosedToAssistant();
  const sources = most.kind === "sources" ? data.filter(({ _id }) => most.ids.includes(_id)) : data;
  // Without knowing what is closed, no box could be rightly enabled or disabled, so none is shown
  // yet.
  if (sources.length === 0 || !closed) return null;
  // The limit itself isn't shown as ticked. With a limit of 4 and 7 and no choice, the list starts
  // empty, and ticking 4 gives just 4. Without the comparison with `most`, both would be ticked
  // from the start. A copy of `most` would defeat it, as it compares identity.
  const ids = scope.kind === "sources" && scope !== most ? scope.ids : [];
  const choose = (id: number, isOn: boolean) => {
    const next = isOn ? [...ids, id] : ids.filter((other) => other !== id);
    // An empty choice is never passed on: unticking the last source gives undefined, and the whole
    // limit counts again.
    onChange(next.length > 0 ? { kind: "sources", ids: next } : undefined);
  };
  return (
    <fieldset className="flex flex-col gap-2">
      <legend className={LEGEND}>Only these sources</legend>
      {sources.map((source) => {
        // A closed source stays in the list with a hint, but can't be ticked or unticked.
        const isOpen = mayAssistantRead(source, closed);
        return (
          <CheckboxField
            key={source._id}
            label={source.name}
            checked={ids.includes(source._id)}
            disabled={!isOpen}
            {...(!isOpen && { hint: "Closed to the assistant" })}
            onChange={(isOn) => choose(source._id, isOn)}
          />
        );
      })}
    </fieldset>
  );
}
