/*
 * Lists the conversations of the open vault, under a search field and a choice of all, one project
 * or the archive. `ConversationList` turns both into the filter of `useConversations`, joins the
 * pages that come back and hands them to `Rows`, which draws them under headings of time. `Rows`
 * also brings together keyboard, selection and menus; clicks are traced to their conversation by
 * the `data-thread` of the row. The mark in a row comes from live answers, open questions and
 * unread threads.
 */
import { Archive, Ellipsis, Plus } from "lucide-react";
import { type MouseEvent, useDeferredValue, useRef, useState } from "react";
import type { AgentThreadSummary } from "../../../../../shared/agent/agent-threads.ts";
import { rememberedPerVault } from "../../bridge/remembered-per-vault.ts";
import { Store, useStore } from "../../bridge/store.ts";
import { menuOf } from "../../deeds/menu-of.ts";
import { Button } from "../../primitives/button.tsx";
import { cx } from "../../primitives/cx.ts";
import { IconButton } from "../../primitives/icon-button.tsx";
import { Menu, RightClickMenu } from "../../primitives/menu.tsx";
import { SearchField } from "../../primitives/search-field.tsx";
import { Select } from "../../primitives/select.tsx";
import { SelectionBar } from "../../primitives/selection-bar.tsx";
import { Skeleton } from "../../primitives/skeleton.tsx";
import { useFocusKept } from "../../primitives/use-focus-kept.ts";
import { selectableRows, selectLinks, useSelection } from "../../primitives/use-selection.ts";
import { Problem } from "../../problems/problem.tsx";
import { useActiveProjects } from "../../projects/use-projects.ts";
import { useVault } from "../../queries/vault-context.ts";
import { useQuestions } from "../../questions/use-questions.ts";
import { hrefTo } from "../../routing/route.ts";
import { useRovingFocus } from "../../sources/roving-focus.ts";
import { liveAnswers } from "../live/follow-answers.ts";
import { unreadThreads } from "../live/unread.ts";
import { useThreadStates } from "../live/use-live-answers.ts";
import { ConversationState, type StateOfConversation } from "./conversation-state.tsx";
import { nameTime } from "./name-time.ts";
import { useConversations } from "./use-conversations.ts";

/** Which conversations are listed: "all", "archive", or those of a project by its id. */
const shownConversations = rememberedPerVault<string>("ask-conversations", "all");
/** What is looked for in them. It must not outlive them, and so it isn't kept for longer. */
const soughtWords = new Store({ vaultId: "", text: "" });

/** All conversations, the latest first. */
export function ConversationList({ threadId }: { readonly threadId: string | undefined }) {
  const { id: vaultId } = useVault();
  const words = useStore(soughtWords);
  // The words carry the vault they were typed in. After a change of vault they no longer match,
  // and the search begins empty without anything having to clear it.
  const search = words.vaultId === vaultId ? words.text : "";
  const setSearch = (text: string) => soughtWords.set({ vaultId, text });
  // The field shows each letter at once, while the list may follow a little later. Trimming keeps
  // a lone space from counting as a search.
  const sought = useDeferredValue(search.trim());
  const shown = useStore(shownConversations(vaultId));
  const { data: projects = [] } = useActiveProjects();
  // Undefined for "all" and "archive", but also while the projects are still loading or if the
  // remembered one isn't among the active ones. Then all conversations are listed and the field
  // says so, while the remembered choice is left as it is and applies again once its project is
  // found.
  const project = projects.find(({ _id }) => String(_id) === shown);
  const isArchived = shown === "archive";
  const { data, error, refetch, hasNextPage, fetchNextPage, isFetchingNextPage } = useConversations({
    search: sought,
    isArchived,
    projectId: project?._id,
  });
  // Undefined until a first page has come, which shows the placeholders unless there is an error.
  // An empty list means that nothing was found.
  const threads = data?.pages.flatMap((page) => page.threads);
  const choices = [
    { value: "all", label: "All conversations" },
    ...projects.map(({ _id, name }) => ({ value: String(_id), label: name })),
    { value: "archive", label: "Archive" },
  ];
  return (
    <>
      <div className="flex flex-col gap-2 px-3 pt-3 pb-2">
        <SearchField label="Search conversations" placeholder="Search" value={search} onChange={setSearch} />
        <Select
          label="Which conversations"
          value={project || isArchived ? shown : "all"}
          options={choices}
          onChange={shownConversations(vaultId).set}
          className="w-full"
        />
      </div>
      <div data-scrolls tabIndex={-1} className="min-h-0 flex-1 overflow-y-auto px-2 pb-4 outline-none">
        {error && <Problem what="The conversations could not be read." error={error} onRetry={refetch} />}
        {!threads && !error && <Placeholders />}
        {threads?.length === 0 && <NothingListed isSearch={sought !== ""} isArchived={isArchived} />}
        {threads && <Rows threads={threads} threadId={threadId} />}
        {hasNextPage && (
          <Button
            kind="quiet"
            busy={isFetchingNextPage}
            onClick={() => void fetchNextPage()}
            className="mt-2 w-full"
          >
            Show older ones
          </Button>
        )}
      </div>
    </>
  );
}

export const NewConversation = () => (
  <a
    href={hrefTo("/ask")}
    className="inline-flex h-8 items-center gap-2 rounded-md px-3 text-text-secondary hover:bg-surface-2 hover:text-text-primary"
  >
    <Plus aria-hidden className="-ml-0.5 size-4" />
    New
  </a>
);

const Placeholders = () => (
  <div role="status" aria-label="Loading" className="flex flex-col gap-2 px-2 pt-3">
    {[0, 1, 2, 3].map((row) => (
      <Skeleton key={row} className="h-6" />
    ))}
  </div>
);

function NothingListed({ isSearch, isArchived }: { isSearch: boolean; isArchived: boolean }) {
  // Goes before the archive's wording, since an empty search says nothing about whether the
  // archive is empty.
  if (isSearch) return <p className="px-2 pt-3 text-text-tertiary">Nothing was said like this.</p>;
  return (
    <p className="flex items-center gap-2 px-2 pt-3 text-text-tertiary">
      {isArchived && <Archive aria-hidden className="size-4 shrink-0" />}
      {isArchived ? "What you put away is here." : "Your conversations will be here."}
    </p>
  );
}

interface RowsProps {
  readonly threads: readonly AgentThreadSummary[];
  /**
   * The conversation that is open, if there is one. Its row is marked as the current page.
   */
  readonly threadId: string | undefined;
}

function Rows({ threads, threadId }: RowsProps) {
  const list = useRef<HTMLUListElement>(null);
  useFocusKept(list, threads.length);
  const stateOf = useStateOfConversations();
  const { itemProps, onKeyDown } = useRovingFocus(
    threads.map(({ id }) => id),
    threadId,
  );
  // The rows are wrapped because they are identified by `_id` here, while a thread has its key in
  // `id`.
  const selection = useSelection({
    ...selectableRows(threads.map((thread) => ({ _id: thread.id, thread }))),
    openId: threadId,
  });
  // Finds the row of an element by the nearest `data-thread` around it, as its position in the
  // list. Outside a row this gives -1.
  const links = selectLinks(selection, (element) => {
    const id = element.closest<HTMLElement>("[data-thread]")?.dataset.thread;
    return threads.findIndex((thread) => thread.id === id);
  });
  // Takes the selected ones from the listed threads, so they come in the order of the list, and
  // one that is no longer listed is left out.
  const menuOfSelected = () =>
    menuOf(
      "conversations",
      threads.filter(({ id }) => selection.has(id)),
    );
  // The id is kept rather than the thread: after the list is read again, the menu is built from
  // the new title and status. If the conversation has left the list, the menu is empty.
  const [clickedId, setClickedId] = useState<string>();
  const clicked = threads.find(({ id }) => id === clickedId);
  // A right click on a row outside the selection clears it, and the menu is about that row alone.
  // On a selected row the selection stays, so the menu can be about them all. A heading of time
  // lies within the row below it and counts as that row; between the rows there is nothing to make
  // a menu for.
  const chooseClicked = (event: MouseEvent) => {
    const id = (event.target as Element).closest<HTMLElement>("[data-thread]")?.dataset.thread;
    if (id && !selection.has(id)) selection.clear();
    if (id) setClickedId(id);
    else event.preventDefault();
  };
  const menu = clicked ? menuOf("conversation", clicked) : [];
  return (
    <>
      <RightClickMenu groups={selection.covers(clickedId) ? menuOfSelected() : menu}>
        <ul
          ref={list}
          aria-label="Conversations"
          onClickCapture={links.onClickCapture}
          onContextMenu={chooseClicked}
          onKeyDown={(event) => {
            // The selection gets the key first. What it has handled, and so prevented, must not
            // move the focus as well.
            links.onKeyDown(event);
            if (!event.defaultPrevented) onKeyDown(event);
          }}
          className="outline-none"
          tabIndex={-1}
        >
          {threads.map((thread, index) => {
            const time = nameTime(thread.updated);
            // A heading appears only where the name of the time differs from the row before:
            // "Today", "Today", "Yesterday" gives one above the first and one above the third.
            // This relies on the threads being sorted by `updated`; otherwise headings would
            // repeat.
            const before = threads[index - 1];
            const isHere = thread.id === threadId;
            const isSelected = selection.has(thread.id);
            return (
              <li key={thread.id} data-thread={thread.id}>
                {(!before || nameTime(before.updated) !== time) && (
                  <h2 className="px-2 pt-3 pb-1 text-xs font-medium text-text-tertiary">{time}</h2>
                )}
                <div
                  className={cx(
                    "group/row relative flex h-8 items-center gap-2 rounded-md pr-1 pl-2 text-text-secondary hover:bg-surface-2 hover:text-text-primary",
                    isHere && "bg-surface-2 font-medium text-text-primary!",
                    isSelected && "bg-sidebar-accent! text-sidebar-active!",
                  )}
                >
                  <a
                    {...itemProps(thread.id)}
                    href={hrefTo(`/ask/${thread.id}`)}
                    aria-current={isHere ? "page" : undefined}
                    title={thread.title}
                    className="min-w-0 flex-1 truncate rounded after:absolute after:inset-0"
                  >
                    {thread.title}
                    {isSelected && <span className="sr-only">, selected</span>}
                  </a>
                  <span className="relative flex size-6 shrink-0 items-center justify-center">
                    <ConversationState state={stateOf(thread.id)} />
                    <Menu groups={menuOf("conversation", thread)}>
                      <IconButton
                        icon={Ellipsis}
                        label={`More for ${thread.title}`}
                        className="absolute inset-0 size-6! bg-surface-2 opacity-0 group-hover/row:opacity-100 focus-visible:opacity-100 data-[state=open]:opacity-100"
                      />
                    </Menu>
                  </span>
                </div>
              </li>
            );
          })}
        </ul>
      </RightClickMenu>
      <div className={cx("sticky bottom-0", selection.count > 0 && "h-14")}>
        <SelectionBar
          count={selection.count}
          groups={selection.count > 0 ? menuOfSelected() : []}
          onClear={selection.clear}
        />
      </div>
    </>
  );
}

/** What goes on in a conversation, the most urgent first. */
function useStateOfConversations(): (threadId: string) => StateOfConversation | undefined {
  const states = useThreadStates();
  const unread = useStore(unreadThreads);
  const { data: open } = useQuestions();
  // A question names an execution, not a conversation, so the live answer of that execution leads
  // to the thread. The run named in the metadata goes before the question's own execution. If no
  // such answer is known, undefined ends up in the set, which matches no thread.
  const asking = new Set(
    open?.questions.map(({ metadata, executionId }) => {
      const answer = liveAnswers.store.value.get(String(metadata?.runExecutionId ?? executionId));
      return answer?.threadId;
    }),
  );
  // The first that applies wins: a conversation being written that also has a question open shows
  // "asking", and an unread one that is being answered again shows its live state.
  return (threadId) =>
    asking.has(threadId)
      ? "asking"
      : (states.get(threadId) ?? (unread.includes(threadId) ? "unread" : undefined));
}
