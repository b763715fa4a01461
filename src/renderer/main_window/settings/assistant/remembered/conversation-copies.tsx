/*
 * Keeps copies of an agent's conversations, lists them with those of deleted agents, and moves
 * conversations to and from a file. One agent is chosen at a time, and the copies shown and the
 * three buttons concern that one. Each copy gets a row with its own dialogs for putting back and
 * deleting. Whatever changes the copies calls the same refetch, which renews both lists, while
 * reading from a file renews the conversations instead.
 */
import { useMutation, useQuery } from "@tanstack/react-query";
import { useState } from "react";
import type { AgentSettings } from "../../../../../../shared/agent/agent-settings.ts";
import type { ConversationCopy } from "../../../../../../shared/agent/remembered.ts";
import { AgentIpcChannel } from "../../../../../../shared/channels/agent.ts";
import { refetchConversations } from "../../../ask/conversations/use-conversations.ts";
import { ask } from "../../../bridge/ask.ts";
import { runAction } from "../../../bridge/run-action.ts";
import { countOf } from "../../../formats/numbers.ts";
import { formatDay, formatMoment } from "../../../formats/times.ts";
import { notify } from "../../../notifications/notify.ts";
import { Button } from "../../../primitives/button.tsx";
import { ConfirmDialog } from "../../../primitives/confirm-dialog.tsx";
import { Select } from "../../../primitives/select.tsx";
import { explainBriefly } from "../../../problems/explain-problem.ts";
import { Problem } from "../../../problems/problem.tsx";
import { queryClient } from "../../../queries/query-client.ts";
import { SettingRow } from "../../setting-list.tsx";
import { RestoreDialog } from "./restore-dialog.tsx";

/**
 * What saving to a file answers with, unless it is null.
 */
interface Exported {
  readonly threadCount: number;
}

interface Imported {
  readonly threadsImported: number;
  /**
   * Can come along with a count of conversations that were added.
   */
  readonly errors?: readonly string[];
}

/** The main part names so what it keeps before it puts a copy back. */
const KEPT_BEFORE = /^Auto-backup before restore/;

/**
 * First in the keys of both queries, so that one invalidation reaches both.
 */
const COPIES = "conversation-copies";

const conversations = (count: number) => countOf(count, "conversation");

/** All conversations with an assistant, to keep them as they are, to go back to that, and to take them elsewhere. */
export function ConversationCopies({ agents }: { readonly agents: readonly AgentSettings[] }) {
  // The first agent only counts as the start value. Later changes to the list don't move the
  // choice.
  const [chosenId, choose] = useState(agents[0]?.id);
  // Falls back to the first agent when the chosen one has left the list, and is undefined only if
  // there are no agents at all.
  const agent = agents.find(({ id }) => id === chosenId) ?? agents[0];
  const agentId = agent?.id;
  // The id in the key keeps the copies of each agent apart, so those of one are not shown under
  // the name of another after a change in the select. Without an agent the query doesn't run.
  const copies = useQuery({
    queryKey: [COPIES, agentId],
    queryFn: () =>
      runAction<{ readonly snapshots: readonly ConversationCopy[] }>("memory.snapshot.list", { agentId }),
    enabled: agentId !== undefined,
    staleTime: 0,
  });
  // Doesn't depend on the chosen agent, so these copies stay in place when another one is
  // selected.
  const ofDeletedAgents = useQuery({
    queryKey: [COPIES, "deleted agents"],
    queryFn: () => ask(AgentIpcChannel.LIST_COPIES_OF_DELETED_AGENTS, {}),
    staleTime: 0,
  });
  // Matches by the start of the key, so it also marks the copies of agents chosen earlier as out
  // of date.
  const refetch = () => void queryClient.invalidateQueries({ queryKey: [COPIES] });
  const keeping = useMutation({
    // The moment becomes the copy's name, and its row shows that name as it is.
    mutationFn: () =>
      runAction<ConversationCopy>("memory.snapshot.create", { agentId, name: formatMoment(new Date()) }),
    // The count comes from the copy that was made, not from what the page knew before.
    onSuccess: ({ threadCount }) => {
      notify("success", `A copy of ${conversations(threadCount)} is kept`);
      refetch();
    },
    onError: (error) => notify("error", `No copy could be made. ${explainBriefly(error)}`),
  });
  const saving = useMutation({
    mutationFn: () => runAction<Exported | null>("memory.export", { agentId }),
    // Null passes without a word, neither as success nor as an error.
    onSuccess: (saved) => saved && notify("success", `Saved ${conversations(saved.threadCount)} to the file`),
    onError: (error) => notify("error", `The file could not be written. ${explainBriefly(error)}`),
  });
  // A failure can show in two ways: the action itself fails and onError speaks, or it answers with
  // errors and onSuccess has to tell them apart.
  const reading = useMutation({
    mutationFn: () => runAction<Imported | null>("memory.import", { agentId }),
    onSuccess: (read) => {
      if (!read) return;
      // Only the first reason is told. With errors missing or empty there is none, and the count
      // is announced.
      const [reason] = read.errors ?? [];
      if (reason) notify("error", `The conversations could not be read. ${reason}`);
      else notify("success", `Added ${conversations(read.threadsImported)} from the file`);
      // Also after a reported error, since some conversations may have been added before it.
      void refetchConversations();
    },
    onError: (error) => notify("error", `The file could not be read. ${explainBriefly(error)}`),
  });
  // Has to come after all the hooks, because React needs them called in the same order at each
  // render. From here on the agent is known, so the buttons can't act without an id.
  if (!agent) return null;
  return (
    <>
      <SettingRow
        label={`Conversations with ${agent.name}`}
        hint="Of all vaults. A copy keeps them as they are now, and you can go back to it."
      >
        {agents.length > 1 && (
          <Select
            label="Assistant"
            value={agent.id}
            options={agents.map(({ id, name }) => ({ value: id, label: name }))}
            className="max-w-48"
            onChange={choose}
          />
        )}
        <Button busy={keeping.isPending} onClick={() => keeping.mutate()}>
          Keep a copy
        </Button>
        <Button busy={saving.isPending} onClick={() => saving.mutate()}>
          Save to a file
        </Button>
        <Button busy={reading.isPending} onClick={() => reading.mutate()}>
          Read from a file
        </Button>
      </SettingRow>
      {(copies.error ?? ofDeletedAgents.error) && (
        <Problem
          what="The copies could not be listed."
          error={copies.error ?? ofDeletedAgents.error}
          onRetry={refetch}
        />
      )}
      {copies.data?.snapshots.map((copy) => (
        <Copy key={copy.id} copy={copy} agent={agent} onChanged={refetch} />
      ))}
      {ofDeletedAgents.data && ofDeletedAgents.data.length > 0 && (
        <SettingRow
          label="Conversations with deleted agents"
          hint="What you put back can go on with another agent."
        />
      )}
      {ofDeletedAgents.data?.map((copy) => (
        <Copy
          key={copy.id}
          copy={copy}
          agent={{ id: copy.agentId, name: "this deleted agent" }}
          onChanged={refetch}
        />
      ))}
    </>
  );
}

interface CopyProps {
  readonly copy: ConversationCopy;
  /**
   * Id and name are enough, since a deleted agent has no settings any more. Its row passes a
   * phrase in place of the name, which the dialog puts into its sentences.
   */
  readonly agent: Pick<AgentSettings, "id" | "name">;
  /**
   * Called after a copy was put back or deleted, as both can change the list.
   */
  readonly onChanged: () => void;
}

function Copy({ copy, agent, onChanged }: CopyProps) {
  // One value for both dialogs, so they can't be open together. Undefined means neither is.
  const [dialog, setDialog] = useState<"restore" | "delete">();
  const { id: snapshotId, createdAt, threadCount } = copy;
  // A name that begins with the fixed English text is replaced by one that says when the copy was
  // made. Since the pattern is bound to the start, a name that merely contains the text further on
  // is shown as it is.
  const name = KEPT_BEFORE.test(copy.name)
    ? `Before another copy was put back, ${formatMoment(createdAt)}`
    : copy.name;
  return (
    <SettingRow label={name} hint={`${conversations(threadCount)}, kept on ${formatDay(createdAt)}`}>
      <Button aria-label={`Put back: ${name}`} onClick={() => setDialog("restore")}>
        Put back
      </Button>
      <Button aria-label={`Delete the copy: ${name}`} onClick={() => setDialog("delete")}>
        Delete
      </Button>
      {dialog === "restore" && (
        <RestoreDialog
          name={name}
          agent={agent}
          snapshotId={snapshotId}
          onRestored={onChanged}
          onClose={() => setDialog(undefined)}
        />
      )}
      {dialog === "delete" && (
        <ConfirmDialog
          title={`Delete the copy “${name}”?`}
          consequence="The conversations themselves stay. This can’t be undone."
          confirmLabel="Delete copy"
          failure="The copy could not be deleted."
          onConfirm={() => ask(AgentIpcChannel.DELETE_CONVERSATION_COPY, { snapshotId }).then(onChanged)}
          onClose={() => setDialog(undefined)}
        />
      )}
    </SettingRow>
  );
}
