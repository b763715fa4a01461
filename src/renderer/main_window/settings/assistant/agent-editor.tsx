/*
 * Edits one agent, or puts together a new one, through a draft in a shared store rather than in
 * state of its own. Each field hands its change to that draft, and the form shows the stored
 * settings with the draft laid over them. Submitting sends the draft to the main process, has the
 * agents fetched again, and only then drops the draft and returns to the list. Which fields appear
 * depends on the agent's kind, and only one of kind "own" can be deleted here.
 */
import { ArrowLeft } from "lucide-react";
import { useState } from "react";
import type { AgentSettings } from "../../../../../shared/agent/agent-settings.ts";
import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import { BUILT_IN_MODEL_ID } from "../../../../../shared/models/static-models.ts";
import { refetchAgents } from "../../agents/use-agents.ts";
import { ask } from "../../bridge/ask.ts";
import { useStore } from "../../bridge/store.ts";
import { notify } from "../../notifications/notify.ts";
import { Button } from "../../primitives/button.tsx";
import { ConfirmDialog } from "../../primitives/confirm-dialog.tsx";
import { TextField } from "../../primitives/field.tsx";
import { useIsShown } from "../../primitives/use-is-shown.ts";
import { useSubmission } from "../../primitives/use-submission.ts";
import { Problem } from "../../problems/problem.tsx";
import { goTo, hrefTo } from "../../routing/route.ts";
import {
  type AgentDraft,
  agentDrafts,
  blankAgent,
  NEW_AGENT,
  putDraft,
  toChanges,
  toNewAgent,
  withDraft,
} from "./agent-draft.ts";
import { ConnectionRights } from "./connection-rights.tsx";
import { Instructions } from "./instructions.tsx";
import { ModelChoice } from "./model-choice.tsx";
import { ToolChoice } from "./tool-choice.tsx";

const LIST = "/settings/assistant";

interface AgentEditorProps {
  /** Undefined for a new one. */
  readonly agent: AgentSettings | undefined;
  /** The default one first. */
  readonly agents: readonly AgentSettings[];
}

/** All that can be decided about an agent. It counts once it is saved. */
export function AgentEditor({ agent, agents: [defaultAgent] }: AgentEditorProps) {
  // Only opens the dialog. The deletion itself waits for its confirmation.
  const [isDeleting, setDeleting] = useState(false);
  // A new agent begins with the model of the default one, or with null where the list is empty.
  const stored = agent ?? blankAgent(defaultAgent?.model ?? null);
  // All new agents share this one key, so there is at most one unsaved new agent at a time.
  const draftKey = agent?.id ?? NEW_AGENT;
  // Undefined as long as nothing has been changed, which keeps Save disabled for an existing
  // agent. A new one can be created without a draft if it is otherwise ready.
  const draft = useStore(agentDrafts)[draftKey];
  const { kind, name, model, instructions, actionPolicies, chosen } = withDraft(stored, draft ?? {});
  // Each field passes only its own part, so the draft has to gather them. The link "All agents"
  // leaves the draft where it is, while Cancel drops it through leave.
  const change = (changes: AgentDraft) => putDraft(draftKey, changes);
  const isShown = useIsShown();
  const leave = () => {
    // The draft goes even if the editor is no longer shown. Otherwise the agent's row would go on
    // saying "Not saved yet".
    putDraft(draftKey, undefined);
    // Saving can take a while, and nobody is called back from elsewhere.
    if (isShown.current) goTo(LIST);
  };
  // The order matters: if the request or the fetching fails, nothing after it runs, so the draft
  // is still there for another try and no success is announced.
  const saving = useSubmission(async () => {
    const { CREATE_AGENT, UPDATE_AGENT } = AgentIpcChannel;
    // An existing agent gets only its changes beside its id, a new one is sent whole.
    if (agent) await ask(UPDATE_AGENT, { agentId: agent.id, changes: toChanges(agent, draft ?? {}) });
    else await ask(CREATE_AGENT, toNewAgent(stored, draft ?? {}));
    // Awaited before the draft is dropped, because without a draft the form falls back to the
    // stored settings, and those would still be the old ones.
    await refetchAgents();
    notify("success", `“${name.trim()}” is saved.`);
    leave();
  }, draft);
  // Only agents of a project or a connection can do without a model of their own. For the others
  // this is undefined, and so they must name one.
  const heir = kind === "project" || kind === "connection" ? defaultAgent?.name : undefined;
  // With a model of null, a project's agent is ready when the default agent has a name, but one of
  // kind "own" is not. A choice of tools that is null or undefined passes, while an empty list
  // does not: an agent needs at least one tool once they are picked by hand.
  const isReady = name.trim() !== "" && Boolean(heir ?? model) && chosen?.length !== 0;
  // Taken from what is stored, so the heading doesn't change while a new name is typed.
  const title = agent ? agent.name : "New agent";
  return (
    <section aria-label={title}>
      <a
        href={hrefTo(LIST)}
        className="inline-flex items-center gap-1.5 rounded text-text-link underline-offset-2 hover:underline"
      >
        <ArrowLeft aria-hidden className="size-4 shrink-0" />
        All agents
      </a>
      <h2 dir="auto" className="mt-3 text-lg font-semibold break-words">
        {title}
      </h2>
      <form
        className="mt-5 flex flex-col gap-6"
        onSubmit={(event) => {
          // The browser would otherwise submit the form itself and load the page anew.
          event.preventDefault();
          // Checked here as well as at the button, so that a second submit while the first is
          // under way can't create the agent twice.
          if (isReady && !saving.isPending) saving.mutate();
        }}
      >
        <TextField
          label="Name"
          value={name}
          maxLength={80}
          autoFocus={!agent}
          onChange={(event) => change({ name: event.target.value })}
        />
        <ModelChoice
          value={model}
          heir={heir}
          mayGiveWay={kind === "default" && model === BUILT_IN_MODEL_ID}
          onChange={(chosenModel) => change({ model: chosenModel })}
        />
        <Instructions
          kind={kind}
          value={instructions}
          heir={heir}
          onChange={(text) => change({ instructions: text })}
        />
        {(kind === "default" || kind === "own") && (
          <ToolChoice chosen={chosen} onChange={(tools) => change({ tools: tools ?? "all" })} />
        )}
        {kind === "connection" && (
          <ConnectionRights
            policies={actionPolicies}
            onChange={(policies) => change({ actionPolicies: policies })}
          />
        )}
        {kind === "project" && (
          <p className="text-text-tertiary">It can only reach what belongs to its project.</p>
        )}
        {saving.isError && <Problem what="The agent could not be saved." error={saving.error} />}
        <div className="flex flex-wrap gap-2">
          {agent?.kind === "own" && (
            <Button kind="quiet" className="-ml-3 text-error-foreground!" onClick={() => setDeleting(true)}>
              Delete agent
            </Button>
          )}
          <div className="flex-1" />
          <Button onClick={leave}>Cancel</Button>
          <Button
            type="submit"
            kind="primary"
            disabled={!isReady || (agent && !draft)}
            busy={saving.isPending}
          >
            {agent ? "Save" : "Create agent"}
          </Button>
        </div>
      </form>
      {isDeleting && agent && (
        <ConfirmDialog
          title={`Delete “${agent.name}”?`}
          consequence="Its conversations stay, and can go on with another agent. Its instructions are lost."
          confirmLabel="Delete agent"
          failure="The agent could not be deleted."
          onConfirm={async () => {
            // If this fails, the lines below don't run, and the editor stays open with its draft.
            await ask(AgentIpcChannel.DELETE_AGENT, { agentId: agent.id });
            // Before the fetching, unlike after saving: once the list lacks this agent, the
            // settings page no longer finds it for this address and takes the editor away.
            leave();
            await refetchAgents();
          }}
          onClose={() => setDeleting(false)}
        />
      )}
    </section>
  );
}
