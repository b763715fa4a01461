/*
 * Gathers what the user can pick up again in a vault: entries read, conversations held, documents
 * written and questions not sent. The first three are fetched side by side, then the drafts, which
 * need the conversations to find their titles. takeTurns mixes the four lists into one. Each
 * source fails on its own: withoutThem logs the error and puts an empty list in its place. The
 * query is asked again when a conversation changes, and its key belongs to the vault's content.
 */
import { useQuery } from "@tanstack/react-query";
import { AgentEventType } from "../../../../shared/agent/agent-event-type.ts";
import type { ListThreadsRequest } from "../../../../shared/agent/agent-requests.ts";
import type { AgentThreadSummary } from "../../../../shared/agent/agent-threads.ts";
import { AgentIpcChannel } from "../../../../shared/channels/agent.ts";
import { ProjectIpcChannel } from "../../../../shared/channels/projects.ts";
import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import type { LatestDocument } from "../../../../shared/projects/project-documents.ts";
import { draftKey, draftOf, listDraftKeys } from "../ask/composer/draft.ts";
import { nameConversation } from "../ask/conversations/name-conversation.ts";
import { ask } from "../bridge/ask.ts";
import { usePushed } from "../bridge/use-pushed.ts";
import { writeLog } from "../bridge/write-log.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import { fetchLastRead } from "../reading/last-read.ts";
import { takeTurns } from "./take-turns.ts";

/** Something that can be picked up again. */
export type Begun =
  | { readonly kind: "entry"; readonly entry: UiBlock }
  | { readonly kind: "conversation"; readonly thread: AgentThreadSummary }
  | { readonly kind: "document"; readonly document: LatestDocument }
  /** A question that wasn't sent. Without a conversation it would begin one. */
  | { readonly kind: "draft"; readonly text: string; readonly thread: AgentThreadSummary | undefined };

/**
 * Limits entries, conversations and documents. Drafts are all taken.
 */
const OF_EACH_KIND = 8;

/** What changes conversations. The rest is told with the vault's content. */
const CHANGES = [
  AgentEventType.THREAD_UPDATED,
  AgentEventType.MEMORY_CLEARED,
  AgentEventType.STREAM_COMPLETE,
];

/** What was read, asked and written last and what was never sent, each in turn. */
export function useBegun() {
  const { id: vaultId } = useVault();
  const query = useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "go-on"],
    // Failing sources become empty lists, so an empty answer can also mean that they couldn't be
    // read; the log tells.
    queryFn: () => fetchBegun(vaultId),
    // Somebody comes back from just these places.
    staleTime: 0,
  });
  // Asks again at once, whether or not the answer counts as stale.
  usePushed(CHANGES, () => void query.refetch());
  return query;
}

async function fetchBegun(vaultId: string): Promise<readonly Begun[]> {
  const [entries, threads, documents] = await Promise.all([
    fetchLastRead(vaultId).catch(withoutThem),
    fetchAsked(vaultId).catch(withoutThem),
    fetchWritten(vaultId).catch(withoutThem),
  ]);
  // Has to come after the conversations: those already fetched needn't be asked for one by one.
  const drafts = await listDrafts(vaultId, threads).catch(withoutThem);
  // A conversation with a draft is shown once, as the draft, which is what one would go on with.
  // Were the drafts to fail, it would show as a conversation.
  const isDrafted = ({ id }: AgentThreadSummary) => drafts.some(({ thread }) => thread?.id === id);
  return takeTurns<Begun>([
    entries.slice(0, OF_EACH_KIND).map((entry) => ({ kind: "entry", entry })),
    threads.filter((thread) => !isDrafted(thread)).map((thread) => ({ kind: "conversation", thread })),
    documents.map((document) => ({ kind: "document", document })),
    drafts,
  ]);
}

async function fetchAsked(vaultId: string): Promise<readonly AgentThreadSummary[]> {
  // Archived conversations were put away, so they aren't offered.
  const request: ListThreadsRequest = { vaultId, limit: OF_EACH_KIND, filters: { isArchived: false } };
  const { threads } = await ask(AgentIpcChannel.LIST_THREADS, request);
  return threads.map(nameConversation);
}

async function fetchWritten(vaultId: string): Promise<readonly LatestDocument[]> {
  const channel = ProjectIpcChannel.LIST_LATEST_DOCUMENTS;
  return (await ask(channel, { vaultId, limit: OF_EACH_KIND })).documents;
}

async function listDrafts(vaultId: string, latest: readonly AgentThreadSummary[]) {
  const drafts = listDraftKeys().map(async (key) => {
    const { text, attachments } = draftOf(key).value;
    // Without text, the names of the attachments speak for the draft, such as "plan.pdf, map.png".
    // With neither there is nothing to go on with, and it is left out.
    const says = text.trim() || attachments.map(({ name }) => name).join(", ");
    if (!says) return [];
    // The key of a draft is the id of its conversation, except for the one draft per vault that
    // has no conversation yet.
    const isNew = key === draftKey(vaultId, undefined);
    // Looks among the latest conversations first and asks only for older ones.
    const thread = isNew
      ? undefined
      : (latest.find(({ id }) => id === key) ?? (await fetchThread(vaultId, key)));
    // A draft whose conversation isn't found in this vault is dropped; flat() then removes the
    // empty lists.
    return isNew || thread ? [{ kind: "draft" as const, text: says, thread }] : [];
  });
  const found = (await Promise.all(drafts)).flat();
  // Latest conversation first. The draft without one counts as Infinity and leads: against a
  // conversation updated at 200 it gives 200 - Infinity, which is below zero. There is at most one
  // such draft, so two infinities don't meet.
  return found.toSorted(
    (one, other) => (other.thread?.updated ?? Infinity) - (one.thread?.updated ?? Infinity),
  );
}

/** Drafts of all vaults are kept together. */
async function fetchThread(vaultId: string, threadId: string): Promise<AgentThreadSummary | undefined> {
  const thread = await ask(AgentIpcChannel.GET_THREAD, { threadId, vaultId });
  return thread ? nameConversation(thread) : undefined;
}

/** Each of them helps without the others. */
function withoutThem(error: unknown): never[] {
  writeLog("warn", "Home doesn’t know all that was begun", { error });
  return [];
}
