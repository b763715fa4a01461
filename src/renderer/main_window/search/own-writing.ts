/*
 * Finds the reader's own project documents and conversations for a typed search and returns both
 * in one list, ready to be shown and linked. The hook waits for a pause in typing, asks both
 * sources at once over the bridge, and sorts the joined answers by time. Each source turns its
 * answer into the same shape, and one that fails counts as having found nothing.
 */
import { keepPreviousData, useQuery } from "@tanstack/react-query";
import { AgentIpcChannel } from "../../../../shared/channels/agent.ts";
import { ProjectIpcChannel } from "../../../../shared/channels/projects.ts";
import type { Piece } from "../../../../shared/search/cut-excerpt.ts";
import { toQuery } from "../../../../shared/search/query-text.ts";
import { nameConversation } from "../ask/conversations/name-conversation.ts";
import { ask } from "../bridge/ask.ts";
import { writeLog } from "../bridge/write-log.ts";
import { spellAsIn } from "../content/find-matches.ts";
import { bareText } from "../projects/documents/text/line-look.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import { hrefTo } from "../routing/route.ts";
import { markMatches, takeExcerpt } from "./excerpt.ts";
import { hasFindableWord } from "./search-text.ts";

/** A document of a project or a conversation in which something was found. */
export interface OwnWriting {
  readonly id: string;
  readonly kind: "document" | "conversation";
  readonly title: readonly Piece[];
  /** Missing where it was found by its title. */
  readonly excerpt?: readonly Piece[];
  /** Milliseconds since the epoch. */
  readonly time: number;
  /** Leads to the found text. */
  readonly href: string;
}

/** Whoever goes on typing wants to know something else. */
const TYPING_PAUSE_MS = 80;

/** What people have written themselves, which no search of the vault finds. The latest comes first. */
export function useOwnWriting(text: string) {
  const { id: vaultId } = useVault();
  // The trimmed text goes into the query key, so "bread" and "bread " share one cached answer.
  const search = text.trim();
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "own-writing", search],
    queryFn: async ({ signal }) => {
      // A further letter changes the key, and the query left behind is aborted because it reads
      // the signal. Without the check after the pause, both sources would still be asked for each
      // letter typed.
      await new Promise((resolve) => setTimeout(resolve, TYPING_PAUSE_MS));
      signal.throwIfAborted();
      const found = await Promise.all([findInDocuments(vaultId, search), findSaid(vaultId, search)]);
      // Of two with the same time, documents stay before conversations, since the sort is stable
      // and they come first in the array.
      return found.flat().toSorted((one, other) => other.time - one.time);
    },
    placeholderData: keepPreviousData,
    enabled: hasFindableWord(text),
    // It goes on being written.
    staleTime: 0,
  });
}

async function findInDocuments(vaultId: string, search: string): Promise<OwnWriting[]> {
  const { documents } = await ask(ProjectIpcChannel.FIND_IN_DOCUMENTS, {
    vaultId,
    query: toQuery(search),
  }).catch(withoutThem({ documents: [] }));
  return documents.map(
    ({ projectId, projectName, documentId, documentName, sourceUid, text, editedTime }) => {
      // The search as spelled for this text is what gets marked in the title and excerpt and what
      // goes into the link, so all three agree.
      const spelled = spellAsIn(text, search);
      return {
        id: documentId,
        kind: "document",
        title: markMatches(`${projectName} · ${documentName}`, spelled),
        ...(sourceUid && { excerpt: takeExcerpt(text, spelled) }),
        time: editedTime,
        href: hrefTo(`/projects/${projectId}`, { document: documentId, at: sourceUid, q: spelled }),
      };
    },
  );
}

async function findSaid(vaultId: string, search: string): Promise<OwnWriting[]> {
  const { conversations } = await ask(AgentIpcChannel.FIND_SAID, { vaultId, query: toQuery(search) }).catch(
    withoutThem({ conversations: [] }),
  );
  // Without a message id there is no excerpt, and the link opens the conversation without a place
  // or words to look for.
  return conversations.map(({ thread, messageId, text, saidAt }) => {
    const spelled = spellAsIn(text, search);
    // Each line is stripped on its own and the line breaks are put back, so the excerpt is cut
    // from the stripped text, while the spelling above is taken from the text as it came.
    const said = text.split("\n").map((line) => bareText(line));
    return {
      id: thread.id,
      kind: "conversation",
      title: markMatches(nameConversation(thread).title, spelled),
      ...(messageId && { excerpt: takeExcerpt(said.join("\n"), spelled) }),
      time: saidAt,
      href: hrefTo(`/ask/${thread.id}`, { at: messageId, q: messageId && spelled }),
    };
  });
}

/** The vault is searched all the same. */
const withoutThem =
  <Answer>(answer: Answer) =>
  (error: unknown): Answer => {
    // An error becomes the given empty answer. Otherwise one rejected request would reject the
    // `Promise.all` and take the finds of the other source with it.
    writeLog("warn", "Own writing was not searched", { error });
    return answer;
  };
