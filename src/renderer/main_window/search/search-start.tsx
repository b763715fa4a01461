/*
 * Fills the results area while there is nothing to search for, with a hint on how to search and
 * the earlier searches below it. The sessions come from a hook, grouped already, and each one is
 * drawn with its searches. Choosing a search sends its text and filters back to the address. All
 * ways of forgetting, be it one search, a session or everything, run through one function here,
 * which also reports failures.
 */
import { History, X } from "lucide-react";
import { useStore } from "../bridge/store.ts";
import { formatAgo } from "../formats/times.ts";
import { notify } from "../notifications/notify.ts";
import { Button } from "../primitives/button.tsx";
import { IconButton } from "../primitives/icon-button.tsx";
import { explainBriefly } from "../problems/explain-problem.ts";
import { featureFlags } from "../queries/feature-flags.ts";
import { useVault } from "../queries/vault-context.ts";
import {
  type EarlierSearch,
  type EarlierSession,
  forgetSearches,
  useEarlierSessions,
} from "./earlier-searches.ts";
import { useNarrowing } from "./narrowing.ts";
import { searchAgain } from "./search-route.ts";

/** Before there is something to search for. */
export function SearchStart({ text }: { text: string }) {
  // A text that isn't blank can still hold nothing to search for; it gets the short request for a
  // word instead of the full hint.
  const { id: vaultId } = useVault();
  const sessions = useEarlierSessions();
  const isByMeaning = useStore(featureFlags)["embedding-enabled"];
  // Without an argument it asks to forget everything, with a session id or a text just that part.
  // Nobody waits for the promise, so a failure has to be caught here to be told at all.
  const forget = (what?: Parameters<typeof forgetSearches>[1]) =>
    void forgetSearches(vaultId, what).catch((error: unknown) =>
      notify("error", `It could not be forgotten. ${explainBriefly(error)}`),
    );
  return (
    <div className="min-h-0 flex-1 overflow-y-auto px-5 pt-2 pb-6">
      <p className="leading-6 text-pretty text-text-secondary">
        {text.trim() ? (
          "Type a word to search for."
        ) : (
          <>
            Finds words anywhere in your vault{isByMeaning && ", and what is close to them in meaning"}.{" "}
            <Sample>"Quotes"</Sample> keep a phrase together, <Sample>OR</Sample> finds either word,{" "}
            <Sample>NOT</Sample> leaves one out.
          </>
        )}
      </p>
      {sessions.map((session) => (
        <Session
          key={session.id}
          session={session}
          onForget={() => forget({ sessionId: session.id })}
          onForgetSearch={(search) => forget({ text: search.text })}
        />
      ))}
      {sessions.length > 0 && (
        <Button kind="quiet" size="small" className="mt-5 -ml-2.5" onClick={() => forget()}>
          Forget all searches
        </Button>
      )}
    </div>
  );
}

interface SessionProps {
  /**
   * Must hold at least one search, as the heading takes its time from the first.
   */
  readonly session: EarlierSession;
  /**
   * Offered from two searches on; a single one has its own button, which does the same job.
   */
  readonly onForget: () => void;
  /**
   * The whole search is handed up, but SearchStart passes on its text alone, without the filters.
   */
  readonly onForgetSearch: (search: EarlierSearch) => void;
}

/** What was searched for in one go. */
function Session({ session: { searches }, onForget, onForgetSearch }: SessionProps) {
  const describeNarrowing = useNarrowing();
  const when = formatAgo(searches[0]!.time);
  return (
    <section aria-label={`Searches, ${when}`} className="mt-6">
      <header className="group flex h-7 items-center">
        <h2 className="flex-1 text-xs font-medium text-text-tertiary first-letter:uppercase">{when}</h2>
        {searches.length > 1 && (
          <IconButton
            icon={X}
            label={`Forget these ${searches.length} searches`}
            className="-mr-1 opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
            onClick={onForget}
          />
        )}
      </header>
      <ul className="-mx-2">
        {searches.map((search) => {
          // Part of the key as well as of the label: the same text may be listed twice with
          // different filters, and the text alone would then give two items one key.
          const narrowing = describeNarrowing(search.params);
          return (
            <li
              key={`${search.text} ${narrowing}`}
              className="group flex items-center rounded-md pr-1 hover:bg-surface-2 focus-within:bg-surface-2"
            >
              <button
                type="button"
                onClick={() => searchAgain(search)}
                className="flex min-h-8 min-w-0 flex-1 items-center gap-2.5 rounded-md px-2 text-left"
              >
                <History aria-hidden className="size-4 shrink-0 text-text-tertiary" />
                <span className="truncate">
                  <bdi>{search.text}</bdi>
                </span>
                {narrowing && (
                  <span className="max-w-1/2 shrink-0 truncate text-xs text-text-tertiary">{narrowing}</span>
                )}
              </button>
              <IconButton
                icon={X}
                label={`Forget “${search.text}”`}
                className="opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
                onClick={() => onForgetSearch(search)}
              />
            </li>
          );
        })}
      </ul>
    </section>
  );
}

/**
 * Marked up as code for its meaning, but set in the font of the sentence around it.
 */
const Sample = ({ children }: { children: string }) => (
  <code className="rounded bg-surface-2 px-1 py-0.5 font-sans text-text-primary">{children}</code>
);
